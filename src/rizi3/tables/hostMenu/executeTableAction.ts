import type { Editor } from '@tiptap/core'
import { isRecord } from '../../../common/isRecord.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { mergeCellsOfLine } from '../commands/mergeLine.ts'
import { toggleTableHeader } from '../commands/toggleHeader.ts'
import { setCellAttrOnLines } from '../operations/cellAttrs.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import { deleteTable } from '../operations/deleteTable.ts'
import { insertColumnAt, insertRowAt } from '../operations/insertLine.ts'
import { setLineMarkColor, toggleLineMark } from '../operations/lineMarks.ts'
import { expandLines, moveLineTo } from '../operations/moveLines.ts'
import { type LineOrientation, lineCount, resolveTable } from '../operations/resolveTable.ts'
import { selectWholeLine } from '../operations/selectCells.ts'
import { splitCellAt, unmergeCellsInLine } from '../operations/unmergeCellsInLine.ts'
import { tableActionEndMeta } from '../selection/lineSelection.ts'
import { getTableActionState, TABLE_COMMANDS, type TableCommand } from './tableActionState.ts'
import { isTableLineAnchor, resolveTableAnchor, type TableLineAnchor } from './tableAnchors.ts'

/** What the native app's table menu asks for. */
export interface TableAction {
  command: TableCommand | 'close'
  rowAnchor?: TableLineAnchor
  colAnchor?: TableLineAnchor
  /** Missing where the colour is removed. */
  bgColor?: string
  color?: string
}

export function parseTableAction(message: unknown): TableAction | null {
  if (!isRecord(message)) return null
  const { command, rowAnchor, colAnchor, bgColor, color } = message
  if (command !== 'close' && !TABLE_COMMANDS.includes(command as TableCommand)) return null
  if (![rowAnchor, colAnchor].every(anchor => anchor === undefined || isTableLineAnchor(anchor))) return null
  if (![bgColor, color].every(each => each === undefined || typeof each === 'string')) return null
  return message as unknown as TableAction
}

/** The table and the lines that an action names, or null when its menu entry would no longer be shown. */
export function resolveTableActionTarget(editor: Editor, { command, rowAnchor, colAnchor }: TableAction) {
  const row = rowAnchor && resolveTableAnchor(editor, rowAnchor)
  const column = colAnchor && resolveTableAnchor(editor, colAnchor)
  if (row === null || column === null) return null
  if (row && column && row.tablePos !== column.tablePos) return null
  const target = {
    tablePos: (row ?? column)?.tablePos ?? resolveTable(editor)?.pos,
    rowIndex: row?.rowIndex,
    colIndex: column?.colIndex,
  }
  const state = target.tablePos === undefined ? null : getTableActionState(editor, target)
  if (!state) return null
  if (command !== 'close' && !state.show[command]) {
    console.warn('[executeTableAction] 命令已不满足展示条件，阻塞', command, target.rowIndex, target.colIndex)
    return null
  }
  return { ...target, tablePos: target.tablePos! }
}

export function executeTableAction(editor: Editor | null, action: TableAction): boolean {
  if (!editor?.isEditable) return false
  const target = action.command === 'close' ? null : resolveTableActionTarget(editor, action)
  if (action.command !== 'close' && !(target && asOneUndoStep(editor, () => run(editor, action, target)))) {
    return false
  }
  editor.view.dispatch(editor.state.tr.setMeta(tableActionEndMeta, true))
  return true
}

interface Target {
  tablePos: number
  rowIndex?: number
  colIndex?: number
}

/** A merged cell that reaches across the new line grows. */
const ACROSS_MERGED_CELLS = { snapOutOfMergedSpan: false }

/** The target shows that the command can run here, so its own index is there. */
function run(editor: Editor, { command, bgColor, color }: TableAction, target: Target): boolean {
  const { tablePos, rowIndex, colIndex } = target
  const [row, column] = [rowIndex!, colIndex!]
  const [orientation, index]: [LineOrientation, number] =
    rowIndex === undefined ? ['column', column] : ['row', row]
  switch (command) {
    case 'moveRowUp':
    case 'moveRowDown':
      return moveToNeighbour(editor, tablePos, 'row', row, command === 'moveRowUp' ? -1 : 1)
    case 'moveColumnLeft':
    case 'moveColumnRight':
      return moveToNeighbour(editor, tablePos, 'column', column, command === 'moveColumnLeft' ? -1 : 1)
    case 'addRowAbove':
      return insertRowAt(editor, tablePos, row, ACROSS_MERGED_CELLS)
    case 'addRowBelow':
      return insertRowAt(editor, tablePos, row + 1, ACROSS_MERGED_CELLS)
    case 'addColumnLeft':
      return insertColumnAt(editor, tablePos, column, ACROSS_MERGED_CELLS)
    case 'addColumnRight':
      return insertColumnAt(editor, tablePos, column + 1, ACROSS_MERGED_CELLS)
    case 'deleteRow':
      return deleteLines(editor, tablePos, 'row', [row])
    case 'deleteColumn':
      return deleteLines(editor, tablePos, 'column', [column])
    case 'toggleHeaderRow':
      return toggleTableHeader(editor, tablePos, 'row')
    case 'toggleHeaderColumn':
      return toggleTableHeader(editor, tablePos, 'column')
    case 'deleteTable':
      return deleteTable(editor, tablePos)
    case 'mergeCells':
      return mergeCellsOfLine(editor, tablePos, orientation, index)
    case 'splitCell':
      return rowIndex === undefined || colIndex === undefined
        ? unmergeCellsInLine(editor, tablePos, orientation, index)
        : splitOneCell(editor, tablePos, row, column)
    case 'setBgColor':
      return setCellAttrOnLines(editor, tablePos, rowIndex, colIndex, 'backgroundColor', bgColor ?? null)
    case 'toggleBold':
    case 'toggleStrike':
    case 'toggleItalic':
    case 'toggleUnderline':
      return toggleLineMark(editor, tablePos, orientation, index, MARKS[command])
    case 'setTextColor':
      return setLineMarkColor(editor, tablePos, orientation, index, 'textStyle', color ?? null)
    case 'setTextHighlight':
      return setLineMarkColor(editor, tablePos, orientation, index, 'highlight', color ?? null)
    default:
      return false
  }
}

const MARKS = {
  toggleBold: 'bold',
  toggleStrike: 'strike',
  toggleItalic: 'italic',
  toggleUnderline: 'underline',
} as const

function splitOneCell(editor: Editor, tablePos: number, row: number, column: number): boolean {
  const { start, map } = resolveTable(editor, tablePos)!
  const { tr } = editor.state
  if (!splitCellAt(tr, tablePos, start + map.map[row * map.width + column])) return false
  editor.view.dispatch(tr)
  return true
}

/** Moves a line, with what merged cells tie to it, past the line beside it, and selects it there. */
function moveToNeighbour(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
  direction: 1 | -1,
): boolean {
  const table = resolveTable(editor, tablePos)!
  const moving = expandLines(table, orientation, [index])
  const target = direction > 0 ? moving.at(-1)! + 1 : moving[0] - 1
  if (target < 0 || target >= lineCount(table, orientation)) return false
  return moveLineTo(editor, tablePos, orientation, index, target, moved =>
    selectWholeLine(editor, orientation, moved[moving.indexOf(index)], tablePos),
  )
}
