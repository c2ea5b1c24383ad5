import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { foldPluginKey, getFoldState } from './foldState.ts'
import { buildHeadingOutline } from './headingOutline.ts'

/** Folds the heading's section or opens it again. A caret that would be hidden goes to the end of the heading. */
export function toggleHeadingFold(transaction: Transaction, state: EditorState, id: string): boolean {
  const fold = getFoldState(state)
  if (!fold) return false
  transaction.setMeta(foldPluginKey, { type: 'toggle', id })

  const range = buildHeadingOutline(state.doc).find(heading => heading.id === id)?.range
  if (!range || fold.folded.has(id)) return true
  const { from, to } = transaction.selection
  if (to > range.from && from < range.to) {
    transaction.setSelection(Selection.near(transaction.doc.resolve(range.from - 1), -1))
  }
  return true
}
