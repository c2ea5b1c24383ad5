import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import { cellAround, isInTable, selectedRect } from '@tiptap/pm/tables'
import { placeGapCursorIfValid } from '../../editing/keyboard/gapCursor.ts'

/**
 * Leaves a table above the first or below the last row where the memo has no text there. prosemirror-tables looks for the
 * nearest text, and goes to the first or last cell.
 */
export function leaveTable({ state, view }: Editor, direction: 'up' | 'down'): boolean {
  const { $head, empty } = state.selection
  const $cell = cellAround($head)
  if (!empty || !$cell || !isInTable(state) || !view.endOfTextblock(direction)) return false
  const isDown = direction === 'down'
  const { top, bottom, map, table, tableStart } = selectedRect(state)
  if (isDown ? bottom < map.height : top > 0) return false
  // Between the text and the edge of its cell, only blocks may end.
  const depth = $head.depth - $cell.depth - 1
  const isAtCellEdge = isDown
    ? $head.end() + depth === $head.end($cell.depth + 1)
    : $head.start() - depth === $head.start($cell.depth + 1)
  const outside = isDown ? tableStart + table.content.size + 1 : tableStart - 1
  if (!isAtCellEdge || Selection.findFrom(state.doc.resolve(outside), isDown ? 1 : -1)) return false
  const { tr: transaction } = state
  const isLeft = placeGapCursorIfValid(transaction, outside)
  if (isLeft) view.dispatch(transaction.scrollIntoView())
  return isLeft
}
