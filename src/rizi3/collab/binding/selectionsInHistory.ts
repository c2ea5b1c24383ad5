import type { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'

/** Makes y-tiptap's undo plugin restore the selection from before the undone change, and leave the undo manager alive. */
export function keepSelections({ spec }: Plugin) {
  const published = spec.state!
  spec.view = selectionsInHistory
  spec.state = {
    ...published,
    apply(transaction, before, ...states) {
      const next = published.apply.call(this, transaction, before, ...states)
      // For an appended transaction, the state before it has the selection from after the change.
      return transaction.getMeta('appendedTransaction') ? { ...next, prevSel: before.prevSel } : next
    },
  }
}

/** Stores the selection in each stack item. Replaces the plugin view of y-tiptap, which destroys the undo manager with its editor. */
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
