import type { Editor } from '@tiptap/core'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { type LineOrientation, lineCount, type TableInfo, tableAt } from './resolveTable.ts'

export interface CellCoords {
  row: number
  column: number
}

/** Selects the cells of the rectangle that these places span, in a state or transaction of its own. */
export function cellSelectionFromCoords(
  editor: Editor,
  tablePos: number,
  coords: CellCoords | readonly CellCoords[],
  mode: 'transaction',
): Transaction | undefined
export function cellSelectionFromCoords(
  editor: Editor,
  tablePos: number,
  coords: CellCoords | readonly CellCoords[],
  mode?: 'state',
): EditorState | undefined
export function cellSelectionFromCoords(
  { state }: Editor,
  tablePos: number,
  coords: CellCoords | readonly CellCoords[],
  mode: 'state' | 'transaction' = 'state',
): EditorState | Transaction | undefined {
  try {
    const table = tableAt(state.doc, tablePos)
    const selection = table && selectCells(state, table, [coords].flat())
    if (!selection) return undefined
    const transaction = state.tr.setSelection(selection)
    return mode === 'transaction' ? transaction : state.apply(transaction)
  } catch (error) {
    console.error('Failed to create cell selection:', error)
    return undefined
  }
}

function selectCells({ doc }: EditorState, { map, start }: TableInfo, coords: readonly CellCoords[]) {
  const clamp = (value: number, count: number) => Math.min(Math.max(value, 0), count - 1)
  const rows = coords.map(({ row }) => clamp(row, map.height)).filter(Number.isInteger)
  const columns = coords.map(({ column }) => clamp(column, map.width)).filter(Number.isInteger)
  if (!rows.length || !columns.length || !map.map.length) return null
  const [top, bottom] = [Math.min(...rows), Math.max(...rows)]
  const [left, right] = [Math.min(...columns), Math.max(...columns)]
  const anchor = map.map[top * map.width + left]
  let head = map.map[bottom * map.width + right]
  // A merged cell at both ends can still leave out others of the rectangle.
  for (let row = bottom; head === anchor && row >= top; row--) {
    for (let column = right; head === anchor && column >= left; column--) {
      head = map.map[row * map.width + column]
    }
  }
  return CellSelection.create(doc, start + anchor, start + head)
}

/** Selects the cells of a line, or of all lines up to the last one. */
export function selectWholeLine(
  editor: Editor,
  orientation: LineOrientation,
  index: number,
  tablePos: number,
  last = index,
) {
  try {
    const table = tableAt(editor.state.doc, tablePos)
    if (!table || !(index >= 0 && index < lineCount(table, orientation))) return
    const [row, column] = [table.map.height - 1, table.map.width - 1]
    const ends =
      orientation === 'row'
        ? [
            { row: index, column: 0 },
            { row: last, column },
          ]
        : [
            { row: 0, column: index },
            { row, column: last },
          ]
    const transaction = cellSelectionFromCoords(editor, tablePos, ends, 'transaction')
    if (transaction) editor.view.dispatch(transaction)
  } catch (error) {
    console.warn('Failed to update selection after move:', error)
  }
}
