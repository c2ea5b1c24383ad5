import type { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'

/** Lets the published undo plugin put the selection back to where it was before the change that is undone. */
export function keepSelections({ spec }: Plugin) {
  const published = spec.state!
  spec.view = selectionsInHistory
  spec.state = {
    ...published,
    apply(transaction, before, ...states) {
      const now = published.apply.call(this, transaction, before, ...states)
      // By the time of an appended transaction, the selection has moved already.
      return transaction.getMeta('appendedTransaction') ? { ...now, prevSel: before.prevSel } : now
    },
  }
}

/**
 * Keeps with each step of the history where the selection was, for the editor that is open. Stands in for the part of
 * the published undo plugin that ends the history together with its editor.
 */
function selectionsInHistory(view: EditorView) {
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
