import type { EditorView } from '@tiptap/pm/view'
import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'

/**
 * Keeps with each step of the history where the selection was, for the editor that is open. Stands in for the part of
 * the published undo plugin that ends the history together with its editor.
 */
export function selectionsInHistory(view: EditorView) {
  const { binding } = ySyncPluginKey.getState(view.state)!
  const { undoManager } = yUndoPluginKey.getState(view.state)!

  function keepSelection({ stackItem }: { stackItem: Y.UndoManager['undoStack'][number] }) {
    const isReplay = undoManager.undoing || undoManager.redoing
    const before = isReplay
      ? binding.beforeTransactionSelection
      : yUndoPluginKey.getState(view.state)!.prevSel
    stackItem.meta.set(binding, before)
  }

  undoManager.on('stack-item-added', keepSelection)
  return { destroy: () => undoManager.off('stack-item-added', keepSelection) }
}
