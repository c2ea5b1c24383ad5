import type { EditorView } from '@tiptap/pm/view'
import { defaultDeleteFilter, defaultProtectedNodes, ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

const histories = new WeakMap<Y.Doc, Y.UndoManager>()

/** The undo history of a shared document. There is one for each, and it outlives every editor. */
export function historyOf(document: Y.Doc): Y.UndoManager {
  let history = histories.get(document)
  if (!history) {
    history = new Y.UndoManager(document.getXmlFragment('default'), {
      trackedOrigins: new Set([ySyncPluginKey]),
      deleteFilter: item => defaultDeleteFilter(item, defaultProtectedNodes),
      captureTransaction: transaction => transaction.meta.get('addToHistory') !== false,
    })
    histories.set(document, history)
  }
  return history
}

/**
 * Keeps with each step of the history where the selection was, for the editor that is open. Stands in for the part of
 * the published undo plugin that ends the history together with its editor.
 */
export function selectionsInHistory(view: EditorView) {
  const { binding } = ySyncPluginKey.getState(view.state)!
  const { undoManager } = yUndoPluginKey.getState(view.state)!

  function keepSelection({ stackItem }: { stackItem: { meta: Map<unknown, unknown> } }) {
    const isReplay = undoManager.undoing || undoManager.redoing
    const before = isReplay
      ? binding.beforeTransactionSelection
      : yUndoPluginKey.getState(view.state)!.prevSel
    stackItem.meta.set(binding, before)
  }

  undoManager.on('stack-item-added', keepSelection)
  return { destroy: () => undoManager.off('stack-item-added', keepSelection) }
}
