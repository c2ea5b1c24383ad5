import { NodeSelection, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { placeCaretBehind } from '../keyboard/gapCursor.ts'

/** Gives the focus back to the memo without scrolling, the caret behind what is selected: the next letter would replace that. */
export function focusBehindSelection(view: EditorView) {
  const { selection, tr: transaction } = view.state
  if (selection instanceof NodeSelection) placeCaretBehind(transaction, selection.from)
  else if (!selection.empty) transaction.setSelection(Selection.near(selection.$to, -1))
  if (transaction.selectionSet) view.dispatch(transaction)
  view.focus()
}
