import type { Editor } from '@tiptap/core'
import { Selection, TextSelection } from '@tiptap/pm/state'

/** Backspace in an empty first line of a cell removes that line when something follows it, such as a list. */
export function deleteEmptyLeadingParagraphInCell({ state, view }: Editor): boolean {
  const { selection, tr } = state
  if (!(selection instanceof TextSelection) || !selection.empty) return false
  const { $from } = selection
  const cell = $from.depth > 1 ? $from.node(-1) : null
  const isInCell = ['cell', 'header_cell'].includes(cell?.type.spec.tableRole)
  if (!isInCell || $from.parent.content.size || $from.index(-1) > 0 || cell!.childCount < 2) return false
  tr.delete($from.before(), $from.after())
  view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve($from.before()), 1)).scrollIntoView())
  return true
}
