import type { Node, Schema } from '@tiptap/pm/model'
import { tableNodeTypes } from '@tiptap/pm/tables'
import { createBlockId } from '../../editing/blockIds.ts'

/** Width of a column, in px, that nobody has resized yet. */
export const COLUMN_WIDTH = 180

export function createTableNode(
  schema: Schema,
  rows: number,
  cols: number,
  withHeaderRow: boolean,
  colwidth: number,
): Node {
  const types = tableNodeTypes(schema)
  const createRow = (role: 'cell' | 'header_cell') =>
    types.row.create(
      null,
      Array.from({ length: cols }, () => types[role].createAndFill({ colwidth: [colwidth] })!),
    )
  const createdRows = Array.from({ length: rows }, (_, row) =>
    createRow(withHeaderRow && row === 0 && types.header_cell ? 'header_cell' : 'cell'),
  )
  return types.table.create({ id: createBlockId() }, createdRows)
}
