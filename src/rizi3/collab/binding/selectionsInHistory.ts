import type { EditorState, Plugin, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import {
  getRelativeSelection,
  type ProsemirrorBinding,
  ySyncPluginKey,
  yUndoPluginKey,
} from '@tiptap/y-tiptap'
import type * as Y from 'yjs'

/** Makes y-tiptap's undo plugin restore the selection from before the undone change, and leave the undo manager alive. */
export function keepSelections({ spec }: Plugin) {
  spec.view = selectionsInHistory
  spec.state = {
    ...spec.state!,
    apply(transaction, history, before) {
      const binding: ProsemirrorBinding = ySyncPluginKey.getState(before)!.binding
      // For an appended transaction, the state before it has the selection from after the change.
      const isChange = transaction.docChanged && !transaction.getMeta('appendedTransaction')
      if (!isChange || binding.invalidContentError) return history
      return { ...history, prevSel: relativeSelection(binding, before) }
    },
  }
}

const found = new WeakMap<Selection, ReturnType<typeof getRelativeSelection>>()

/** The selection as y-tiptap remembers it. It counts through the memo for that, so each selection is looked up once. */
export function relativeSelection(binding: ProsemirrorBinding, state: EditorState) {
  const relative = found.get(state.selection) ?? getRelativeSelection(binding, state)
  found.set(state.selection, relative)
  return relative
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
