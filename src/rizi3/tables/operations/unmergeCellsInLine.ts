import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { splitCell } from '@tiptap/pm/tables'
import { restoreHeaderCellsInRect } from './cellAttrs.ts'
import { isMerged } from './lineCells.ts'
import {
  hasHeaderLine,
  type LineOrientation,
  lineCount,
  resolveTable,
  slotsOfLine,
  tableAt,
} from './resolveTable.ts'
import { runOnCells } from './runOnCells.ts'

/** Splits every merged cell that touches the line. */
export function unmergeCellsInLine(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
): boolean {
  const table = resolveTable(editor, tablePos)
  if (!table || !(index >= 0 && index < lineCount(table, orientation))) return false
  const { tr } = editor.state
  while (true) {
    const { node, start, map } = tableAt(tr.doc, table.pos)!
    const merged = slotsOfLine({ map }, { orientation, index }).find(cell => isMerged(node.nodeAt(cell)!))
    if (merged === undefined || !splitCellAt(tr, table.pos, start + merged)) break
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}

/** Splits a merged cell. Of a split header cell, only the parts in header lines stay header cells. */
export function splitCellAt(transaction: Transaction, tablePos: number, cell: number): boolean {
  const table = tableAt(transaction.doc, tablePos)
  if (!table) return false
  const headers = { row: hasHeaderLine(table, 'row'), column: hasHeaderLine(table, 'column') }
  const rect = table.map.findCell(cell - table.start)
  const isHeader = transaction.doc.nodeAt(cell)?.type.spec.tableRole === 'header_cell'
  if (!runOnCells(transaction, [cell], splitCell)) return false
  if (isHeader) restoreHeaderCellsInRect(transaction, tablePos, rect, headers)
  return true
}
