import type { Editor } from '@tiptap/core'
import { Selection, TextSelection } from '@tiptap/pm/state'
import {
  foldedIdsAt,
  foldedIdsInRange,
  foldedSectionAt,
  foldPluginKey,
  positionOfBlock,
} from './foldState.ts'

/** Backspace and Delete next to a folded section: it opens before its text is touched, and the key goes on from there. */
export function eraseBesideFold(editor: Editor, isDeleteKey: boolean): true | null {
  const { state, view } = editor
  const { empty, from, to, $from } = state.selection
  const isAtEdge = $from.depth === 1 && $from.parentOffset === (isDeleteKey ? $from.parent.content.size : 0)
  const neighbour = $from.index(0) + (isDeleteKey ? 1 : -1)
  const place = empty && isAtEdge && neighbour >= 0 ? positionOfBlock(state.doc, neighbour) : null
  const ids = empty ? (place === null ? [] : foldedIdsAt(state, place)) : foldedIdsInRange(state, from, to)
  if (!ids.length) return null
  if (!isDeleteKey && empty && !$from.parent.content.size) return eraseEmptyLine(editor)
  view.dispatch(state.tr.setMeta(foldPluginKey, { type: 'unfold', ids }))
  return null
}

/** An empty line below a folded section goes by itself. The caret then leaves the section, for its heading. */
function eraseEmptyLine({ state, view }: Editor): true {
  const { $from } = state.selection
  const transaction = state.tr.delete($from.before(), $from.after())
  transaction.setSelection(Selection.near(transaction.doc.resolve($from.before()), -1))
  view.dispatch(transaction.scrollIntoView())
  return true
}

/** Enter at the end of a folded heading goes on writing below its section. */
export function enterBelowFold({ editor }: { editor: Editor }): boolean {
  const { state, view } = editor
  const { empty, $from } = state.selection
  if (!empty || $from.depth !== 1 || $from.parentOffset < $from.parent.content.size) return false
  const section = foldedSectionAt(state, $from.before())
  if (!section) return false
  const transaction = state.tr.insert(section.to, state.schema.nodes.paragraph.create())
  transaction.setSelection(TextSelection.create(transaction.doc, section.to + 1))
  view.dispatch(transaction.scrollIntoView())
  return true
}
