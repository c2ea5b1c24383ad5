import type { Editor } from '@tiptap/core'
import { isRecord } from '../../../common/isRecord.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { type LineOrientation, slotsOfLine, tableAt } from '../operations/resolveTable.ts'

/** Names a line by a cell in it, also after edits of others, and survives the way through the native app. */
export interface TableLineAnchor {
  /** The cell's id. */
  cell: string
  /** Which of the lines it is that a merged cell spans. */
  offset: number
}

export const getRowAnchor = (editor: Editor, tablePos: number, index: number) =>
  anchorOf(editor, tablePos, 'row', index)

export const getColumnAnchor = (editor: Editor, tablePos: number, index: number) =>
  anchorOf(editor, tablePos, 'column', index)

function anchorOf(
  { state: { doc } }: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
): TableLineAnchor | undefined {
  const table = tableAt(doc, tablePos)
  if (!table) return undefined
  const offsetIn = (cell: number) => {
    const { top, left } = table.map.findCell(cell)
    return index - (orientation === 'row' ? top : left)
  }
  const cells = slotsOfLine(table, { orientation, index })
  const cell = cells.find(each => offsetIn(each) === 0) ?? cells[0]
  return { cell: table.node.nodeAt(cell)!.attrs.id, offset: offsetIn(cell) }
}

export function isTableLineAnchor(value: unknown): value is TableLineAnchor {
  return isRecord(value) && typeof value.cell === 'string' && Number.isInteger(value.offset)
}

/** Where the named line is now: `rowIndex` for a row's anchor, `colIndex` for a column's. */
export function resolveTableAnchor({ state: { doc } }: Editor, { cell, offset }: TableLineAnchor) {
  const found = cell ? findBlock(doc, cell) : null
  const $cell = found && doc.resolve(found.position)
  const table = $cell && $cell.depth > 1 ? tableAt(doc, $cell.before($cell.depth - 1)) : null
  if (!table) return null
  const { top, bottom, left, right } = table.map.findCell(found!.position - table.start)
  return {
    tablePos: table.pos,
    rowIndex: Math.min(top + offset, bottom - 1),
    colIndex: Math.min(left + offset, right - 1),
  }
}
