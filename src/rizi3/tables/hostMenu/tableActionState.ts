import type { Editor } from '@tiptap/core'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { mergeStateOfLine } from '../commands/mergeLine.ts'
import { isMerged } from '../operations/lineCells.ts'
import {
  commonBackground,
  getLineMarkColor,
  getLineMarkStates,
  type LineMark,
} from '../operations/lineMarks.ts'
import {
  hasHeaderLine,
  resolveTable,
  slotsOfLine,
  type TableInfo,
  type TableLine,
} from '../operations/resolveTable.ts'
import { getColumnAnchor, getRowAnchor, type TableLineAnchor } from './tableAnchors.ts'

/** What the native app's table menu can do. */
export const TABLE_COMMANDS = [
  'setBgColor',
  'moveRowUp',
  'moveRowDown',
  'moveColumnLeft',
  'moveColumnRight',
  'addRowAbove',
  'addRowBelow',
  'addColumnLeft',
  'addColumnRight',
  'toggleHeaderRow',
  'toggleHeaderColumn',
  'mergeCells',
  'splitCell',
  'deleteRow',
  'deleteColumn',
  'deleteTable',
  'toggleBold',
  'toggleStrike',
  'toggleItalic',
  'toggleUnderline',
  'setTextColor',
  'setTextHighlight',
] as const

export type TableCommand = (typeof TABLE_COMMANDS)[number]

/** What the native app needs to draw its menu for a row, a column or a cell. */
export interface TableActionState {
  tableId: string
  rowAnchor?: TableLineAnchor
  colAnchor?: TableLineAnchor
  show: Record<TableCommand, boolean>
  active: Record<'headerRow' | 'headerColumn' | LineMark, boolean>
  bgColor: string | null
  textColor: string | null
  textHighlight: string | null
}

interface Place {
  tablePos?: number | null
  rowIndex?: number
  colIndex?: number
}

export function getTableActionState(editor: Editor, place: Place): TableActionState | null {
  // The menu's anchors name cells by their ids.
  if (editor.isEditable) ensureBlockIds(editor)
  const table = resolveTable(editor, place.tablePos)
  if (!table) return null
  const { pos, map, node } = table
  const row = inside(place.rowIndex, map.height)
  const column = inside(place.colIndex, map.width)
  const hasRow = row !== undefined
  const hasColumn = column !== undefined
  const { marks } = editor.schema
  let line: TableLine | null = null
  if (hasRow && !hasColumn) line = { orientation: 'row', index: row }
  if (hasColumn && !hasRow) line = { orientation: 'column', index: column }

  const { canMerge, canSplit } = mergeState(table, line, row, column)
  const colorOf = (name: 'textStyle' | 'highlight') =>
    line && getLineMarkColor(editor, pos, line.orientation, line.index, name)
  const noMarks = { bold: false, strike: false, italic: false, underline: false }
  return {
    tableId: node.attrs.id,
    ...(hasRow && { rowAnchor: getRowAnchor(editor, pos, row) }),
    ...(hasColumn && { colAnchor: getColumnAnchor(editor, pos, column) }),
    show: {
      setBgColor: true,
      moveRowUp: hasRow && row > 0,
      moveRowDown: hasRow && row < map.height - 1,
      moveColumnLeft: hasColumn && column > 0,
      moveColumnRight: hasColumn && column < map.width - 1,
      addRowAbove: hasRow,
      addRowBelow: hasRow,
      addColumnLeft: hasColumn,
      addColumnRight: hasColumn,
      toggleHeaderRow: row === 0,
      toggleHeaderColumn: column === 0,
      mergeCells: canMerge,
      splitCell: canSplit,
      deleteRow: hasRow && map.height > 1,
      deleteColumn: hasColumn && map.width > 1,
      deleteTable: true,
      toggleBold: line !== null && 'bold' in marks,
      toggleStrike: line !== null && 'strike' in marks,
      toggleItalic: line !== null && 'italic' in marks,
      toggleUnderline: line !== null && 'underline' in marks,
      setTextColor: line !== null && 'textStyle' in marks,
      setTextHighlight: line !== null && 'highlight' in marks,
    },
    active: {
      headerRow: hasHeaderLine(table, 'row'),
      headerColumn: hasHeaderLine(table, 'column'),
      ...(line ? getLineMarkStates(editor, pos, line.orientation, line.index) : noMarks),
    },
    bgColor: commonBackground(table, addressedCells(table, row, column)),
    textColor: colorOf('textStyle'),
    textHighlight: colorOf('highlight'),
  }
}

function inside(index: number | undefined, count: number): number | undefined {
  return index !== undefined && index >= 0 && index < count ? index : undefined
}

function mergeState(table: TableInfo, line: TableLine | null, row?: number, column?: number) {
  if (line) return mergeStateOfLine(table, line.orientation, line.index)
  const cell =
    row === undefined || column === undefined ? null : table.map.map[row * table.map.width + column]
  return { canMerge: false, canSplit: cell !== null && isMerged(table.node.nodeAt(cell)!) }
}

/** The cell at the place, or those of the line that span no other one. */
function addressedCells(table: TableInfo, row?: number, column?: number): number[] {
  const { map, node } = table
  if (row !== undefined && column !== undefined) return [map.map[row * map.width + column]]
  if (row !== undefined) {
    const cells = slotsOfLine(table, { orientation: 'row', index: row })
    return cells.filter(cell => node.nodeAt(cell)!.attrs.rowspan === 1)
  }
  if (column === undefined) return []
  const cells = slotsOfLine(table, { orientation: 'column', index: column })
  return cells.filter(cell => node.nodeAt(cell)!.attrs.colspan === 1)
}
