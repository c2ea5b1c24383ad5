import type { EditorState, Transaction } from '@tiptap/pm/state'
import { type CellSelection, mergeCells, selectedRect } from '@tiptap/pm/tables'
import { columnWidths } from '../integrity/fillColumnWidths.ts'

/**
 * Merges the selected cells. prosemirror-tables gives the merged cell only the width of its first column, and those of the
 * others are lost if no other cell has them.
 */
export function mergeSelectedCells(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  if (!dispatch || !mergeCells(state)) return mergeCells(state)
  const { table, map, left, right } = selectedRect(state)
  const colwidth = columnWidths(table, map).slice(left, right)
  return mergeCells(state, tr => {
    const { $anchorCell } = tr.selection as CellSelection
    dispatch(tr.setNodeAttribute($anchorCell.pos, 'colwidth', colwidth))
  })
}
