import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import { pageSelection } from '../selection/pageSelection.ts'

/** Drops what is selected, in the editor and in the page. The focus stays where it is. */
export function clearEditorSelection(editor: Editor | null | undefined) {
  if (!editor || editor.isDestroyed) return
  collapseSelection(editor)
  const { dom } = editor.view
  if (dom.contains(pageSelection(editor.view)?.anchorNode ?? null))
    dom.ownerDocument.getSelection()?.removeAllRanges()
}

/** Leaves a caret at the end of what was selected. */
export function collapseSelection({ state, view }: Editor) {
  const { selection, tr: transaction } = state
  if (selection.empty) return
  transaction.setSelection(Selection.near(selection.$to, -1)).setMeta('addToHistory', false)
  view.dispatch(transaction)
}
