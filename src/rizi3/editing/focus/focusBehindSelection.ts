import type { EditorView } from '@tiptap/pm/view'
import { collapseSelection } from './clearEditorSelection.ts'

/** Gives the focus back to the memo without scrolling, the caret behind what is selected: the next letter would replace that. */
export function focusBehindSelection(view: EditorView) {
  collapseSelection(view)
  view.focus()
}
