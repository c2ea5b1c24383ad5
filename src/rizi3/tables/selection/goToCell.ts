import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { isInTable, selectionCell, TableMap } from '@tiptap/pm/tables'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'

/**
 * Selects the text of the next or previous cell. In one that holds only a picture or another card, the caret stands behind that:
 * prosemirror-tables would take the nearest text, which is that of another cell.
 */
export function goToCell({ state, view }: Editor, direction: 1 | -1): boolean {
  if (!isInTable(state)) return false
  const $cell = selectionCell(state)
  const { map } = TableMap.get($cell.node(-1))
  const start = $cell.start(-1)
  const cells = [...new Set(map)].filter(Boolean).sort((one, other) => one - other)
  const cell = cells[cells.indexOf($cell.pos - start) + direction]
  if (!cell) return false
  const { doc, tr } = state
  const from = start + cell
  const to = from + doc.nodeAt(from)!.nodeSize
  const text = TextSelection.between(doc.resolve(from), doc.resolve(to))
  if (text.from > from && text.to < to) tr.setSelection(text)
  else writeOnBehind(tr, to - 1)
  view.dispatch(tr.scrollIntoView())
  return true
}
