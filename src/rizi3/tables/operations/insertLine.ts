import type { Editor } from '@tiptap/core'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { tableNodeTypes } from '@tiptap/pm/tables'
import { canAddTableColumn, canAddTableRow, warnTableLimit } from '../model/limits.ts'
import { insertEmptyLine } from './changeLines.ts'
import {
  hasHeaderLine,
  type LineOrientation,
  lineCount,
  resolveTable,
  slotsOfLine,
  type TableInfo,
  type TableLine,
  tableAt,
} from './resolveTable.ts'

interface InsertOptions {
  /** Moves an index that lies within merged cells to the first border below or right of them. */
  snapOutOfMergedSpan?: boolean
}

/** Inserts a row that ends up at the index, and puts the caret in it. */
export function insertRowAt(editor: Editor, tablePos: number, index: number, options?: InsertOptions) {
  return insertLineAt(editor, tablePos, { orientation: 'row', index }, options)
}

/** Inserts a column that ends up at the index, and puts the caret in it. */
export function insertColumnAt(editor: Editor, tablePos: number, index: number, options?: InsertOptions) {
  return insertLineAt(editor, tablePos, { orientation: 'column', index }, options)
}

function insertLineAt(
  editor: Editor,
  tablePos: number,
  { orientation, index }: TableLine,
  { snapOutOfMergedSpan = true }: InsertOptions = {},
): boolean {
  const table = resolveTable(editor, tablePos)
  if (!table || !isBelowLimit(table, orientation)) return false
  let at = Math.min(Math.max(index, 0), lineCount(table, orientation))
  if (at === 0 && hasHeaderLine(table, orientation)) return false
  at = snapOutOfMergedSpan ? borderFrom(table, orientation, at) : insertableAt(table, orientation, at)
  const transaction = insertLine(editor.state.tr, table, { orientation, index: at })
  placeCaretInLine(transaction, table.pos, { orientation, index: at })
  editor.view.dispatch(transaction.scrollIntoView())
  return true
}

/** Whether the table may grow by a line. Warns when it may not. */
export function isBelowLimit(table: TableInfo, orientation: LineOrientation): boolean {
  const count = lineCount(table, orientation)
  const canAdd = orientation === 'row' ? canAddTableRow(count) : canAddTableColumn(count)
  if (!canAdd) warnTableLimit(orientation, count)
  return canAdd
}

/** Adds an empty line, and makes header cells plain where the new line is no header. */
export function insertLine(transaction: Transaction, table: TableInfo, line: TableLine): Transaction {
  insertEmptyLine(transaction, table, line)
  demoteHeaderCellsInLine(transaction, table.pos, line)
  return transaction
}

/** The first index from here on that lies on a border between all cells. */
function borderFrom(table: TableInfo, orientation: LineOrientation, index: number): number {
  const count = lineCount(table, orientation)
  while (index > 0 && index < count && crossing(table, orientation, index).some(Boolean)) index++
  return index
}

/** An index that every cell spans inserts above the first of them, or left of it. */
function insertableAt(table: TableInfo, orientation: LineOrientation, index: number): number {
  if (index <= 0 || index >= lineCount(table, orientation)) return index
  if (!crossing(table, orientation, index).every(Boolean)) return index
  const rect = table.map.findCell(slotsOfLine(table, { orientation, index })[0])
  return orientation === 'row' ? rect.top : rect.left
}

/** For each place of the line, whether its cell reaches over from the line before. */
function crossing(table: TableInfo, orientation: LineOrientation, index: number): boolean[] {
  const before = slotsOfLine(table, { orientation, index: index - 1 })
  return slotsOfLine(table, { orientation, index }).map((cell, at) => cell === before[at])
}

function demoteHeaderCellsInLine(transaction: Transaction, tablePos: number, line: TableLine) {
  const table = tableAt(transaction.doc, tablePos)
  if (!table || line.index <= 0 || line.index >= lineCount(table, line.orientation)) return
  const { cell: plain, header_cell: header } = tableNodeTypes(table.node.type.schema)
  const isCrossing = crossing(table, line.orientation, line.index)
  const keepsFirst = hasHeaderLine(table, line.orientation === 'row' ? 'column' : 'row')
  slotsOfLine(table, line).forEach((offset, at) => {
    const cell = table.node.nodeAt(offset)!
    if (cell.type !== header || isCrossing[at] || (at === 0 && keepsFirst)) return
    transaction.setNodeMarkup(table.start + offset, plain, cell.attrs, cell.marks)
  })
}

/** Puts the caret into the first cell that begins in this line. */
function placeCaretInLine(transaction: Transaction, tablePos: number, line: TableLine) {
  const table = tableAt(transaction.doc, tablePos)
  if (!table) return
  const cells = slotsOfLine(table, line)
  const isCrossing = line.index > 0 ? crossing(table, line.orientation, line.index) : []
  const cell = cells.find((_cell, at) => !isCrossing[at]) ?? cells[0]
  const caret = Selection.findFrom(transaction.doc.resolve(table.start + cell + 1), 1, true)
  if (caret) transaction.setSelection(caret)
}
