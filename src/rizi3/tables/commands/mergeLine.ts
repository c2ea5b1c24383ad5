import type { Editor } from '@tiptap/core'
import { isMerged } from '../operations/lineCells.ts'
import { mergeSelectedCells } from '../operations/mergeSelectedCells.ts'
import {
  type LineOrientation,
  resolveTable,
  slotsOfLine,
  type TableInfo,
} from '../operations/resolveTable.ts'
import { cellSelectionFromCoords } from '../operations/selectCells.ts'

/** Whether a line holds a merged cell, which can be split, or else has several cells to merge. */
export function mergeStateOfLine(table: TableInfo, orientation: LineOrientation, index: number) {
  const cells = slotsOfLine(table, { orientation, index })
  const canSplit = cells.some(cell => isMerged(table.node.nodeAt(cell)!))
  return { canSplit, canMerge: !canSplit && cells.length > 1 }
}

/** Merges all cells of a row, of a column, or of the rectangle between two cells. */
export function mergeCellsOfLine(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
): boolean {
  const table = resolveTable(editor, tablePos)
  if (!table) return false
  const { width, height } = table.map
  const ends =
    orientation === 'row'
      ? [
          { row: index, column: 0 },
          { row: index, column: width - 1 },
        ]
      : [
          { row: 0, column: index },
          { row: height - 1, column: index },
        ]
  const selected = cellSelectionFromCoords(editor, table.pos, ends)
  return Boolean(selected && mergeSelectedCells(selected, editor.view.dispatch))
}
