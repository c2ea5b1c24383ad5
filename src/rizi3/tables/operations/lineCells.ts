import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { CellSelection, cellAround, type Rect, type TableMap } from '@tiptap/pm/tables'
import {
  type LineOrientation,
  lineCount,
  resolveLineTarget,
  resolveTable,
  slotsOfLine,
  type TableLine,
} from './resolveTable.ts'

/** A place of a line. A cell that covers several places has an entry for each. */
export interface LineCell {
  pos: number
  node: Node
  row: number
  column: number
}

export interface LineCells extends Partial<TableLine> {
  cells: LineCell[]
  mergedCells: LineCell[]
}

export function getLineCells(
  editor: Editor | null | undefined,
  index?: number,
  orientation?: LineOrientation,
  tablePos?: number | null,
): LineCells {
  const table = resolveTable(editor, tablePos)
  const line = resolveLineTarget(editor, index, orientation, tablePos)
  if (!table || !line || !(line.index >= 0 && line.index < lineCount(table, line.orientation))) {
    return { ...line, cells: [], mergedCells: [] }
  }
  const cells = slotsOfLine(table, line).map((offset, at) => {
    const [row, column] = line.orientation === 'row' ? [line.index, at] : [at, line.index]
    return { pos: table.start + offset, node: table.node.nodeAt(offset)!, row, column }
  })
  const isFirst = ({ pos }: LineCell, at: number) => pos !== cells[at - 1]?.pos
  return { ...line, cells, mergedCells: cells.filter((cell, at) => isMerged(cell.node) && isFirst(cell, at)) }
}

export function isMerged({ attrs }: Node): boolean {
  return attrs.colspan > 1 || attrs.rowspan > 1
}

/** Whether one merged cell is selected, or the text selection lies in one. */
export function isOnMergedCell({ selection }: EditorState): boolean {
  if (selection instanceof CellSelection) {
    return selection.$anchorCell.pos === selection.$headCell.pos && isMerged(selection.$anchorCell.nodeAfter!)
  }
  const cell = cellAround(selection.$from)?.nodeAfter
  return Boolean(cell && isMerged(cell))
}

/** Whether a cell reaches over a border of the rectangle. */
export function rectCutsMergedCell({ map, width, height }: TableMap, rect: Rect): boolean {
  const { top, left, bottom, right } = rect
  const isSame = (row: number, column: number, otherRow: number, otherColumn: number) =>
    map[row * width + column] === map[otherRow * width + otherColumn]
  for (let row = top; row < bottom; row++) {
    if (left > 0 && isSame(row, left, row, left - 1)) return true
    if (right < width && isSame(row, right - 1, row, right)) return true
  }
  for (let column = left; column < right; column++) {
    if (top > 0 && isSame(top, column, top - 1, column)) return true
    if (bottom < height && isSame(bottom - 1, column, bottom, column)) return true
  }
  return false
}
