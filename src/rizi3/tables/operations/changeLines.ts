import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { addColumn, removeColumn, rowIsHeader, tableNodeTypes } from '@tiptap/pm/tables'
import type { TableInfo, TableLine } from './resolveTable.ts'

/** Inserts an empty line at the index. Cells that reach over it grow. */
export function insertEmptyLine(
  transaction: Transaction,
  table: TableInfo,
  { orientation, index }: TableLine,
) {
  if (orientation === 'column') addColumn(transaction, rectOf(table), index)
  else insertEmptyRow(transaction, table, index)
}

/** Removes a line. Cells that reach out of it shrink and keep their content. */
export function removeLine(transaction: Transaction, table: TableInfo, { orientation, index }: TableLine) {
  if (orientation === 'column') removeColumn(transaction, rectOf(table), index)
  else removeRow(transaction, table, index)
}

/** Neither function of prosemirror-tables reads the rectangle that its type asks for. */
function rectOf({ node, start, map }: TableInfo) {
  return { table: node, tableStart: start, map, left: 0, right: 0, top: 0, bottom: 0 }
}

// The row functions of prosemirror-tables 1.8.5 take wrong cells to the right of one that spans several columns.

function insertEmptyRow(transaction: Transaction, table: TableInfo, index: number) {
  const { node, start, map } = table
  const types = tableNodeTypes(node.type.schema)
  const isLast = index === map.height
  const likeAbove = index > 0 && !rowIsHeader(map, node, index - 1)
  /** The row that the new one resembles: none when it would repeat a header row. */
  const like = likeAbove ? index - 1 : index > 0 && !isLast ? index : null
  const cells: Node[] = []
  for (let column = 0; column < map.width; column++) {
    const at = index * map.width + column
    const cell = map.map[at]
    if (index > 0 && !isLast && cell === map.map[at - map.width]) {
      if (column > 0 && cell === map.map[at - 1]) continue
      transaction.setNodeAttribute(start + cell, 'rowspan', node.nodeAt(cell)!.attrs.rowspan + 1)
    } else {
      const type = like === null ? types.cell : node.nodeAt(map.map[like * map.width + column])!.type
      cells.push(type.createAndFill()!)
    }
  }
  transaction.insert(startOfRow(table, index), types.row.create(null, cells))
}

function removeRow(transaction: Transaction, table: TableInfo, index: number) {
  const { node, start, map } = table
  const cells = [...new Set(map.map.slice(index * map.width, (index + 1) * map.width))]
  // From the right, so that the positions in the next row hold.
  for (const cell of cells.reverse()) {
    const { top, left, bottom } = map.findCell(cell)
    const { type, attrs, content, marks } = node.nodeAt(cell)!
    const rowspan = attrs.rowspan - 1
    if (top < index) transaction.setNodeAttribute(start + cell, 'rowspan', rowspan)
    else if (bottom > index + 1) {
      const below = start + map.positionAt(index + 1, left, node)
      transaction.insert(below, type.create({ ...attrs, rowspan }, content, marks))
    }
  }
  transaction.delete(startOfRow(table, index), startOfRow(table, index + 1))
}

function startOfRow({ node, start }: TableInfo, index: number): number {
  return node.content.content.slice(0, index).reduce((position, row) => position + row.nodeSize, start)
}
