import Delta from 'quill-delta'
import type { MemoEditor } from '../editor/memoEditor.ts'
import { addColumn, addRow, deleteColumn, deleteRow, newTable } from './changeTable.ts'
import { readTables, type TableLines } from './tableLines.ts'

/** What a page event says of a selected row or column. */
export interface TableSelection {
  rowIndex?: number
  colIndex?: number
  screenX: number
  screenY: number
  cellWidth: number
  cellHeight: number
}

/** Puts an empty table behind the text before the caret, and the caret into it. */
export function insertTable(editor: MemoEditor, rows: number, columns: number): void {
  const index = editor.getSelection()?.index
  const line = index === undefined ? undefined : editor.getLine(index)[0]
  // Tables hold lines, no other tables.
  if (index === undefined || !line || 'table-cell-line' in line.formats()) return
  editor.changeTable(new Delta().retain(index).insert('\n', line.formats()).concat(newTable(rows, columns)))
  editor.setSelection(index + 1 + columns)
}

/** Adds a row or column to the selected table, or takes one away. */
export function changeTable(
  editor: MemoEditor,
  part: 'row' | 'column',
  index: number,
  deletes: boolean,
): void {
  const table = selectedTable(editor)
  if (!table) return
  const change = part === 'row' ? (deletes ? deleteRow : addRow) : deletes ? deleteColumn : addColumn
  editor.changeTable(change(editor.editor.delta, table, index))
}

/** The table in which a row or column was selected last, else that of the caret. */
function selectedTable(editor: MemoEditor): TableLines | undefined {
  const tables = readTables(editor.editor.delta)
  const marked = editor.root.querySelector('table .selected')?.closest('table')
  const blot = marked && editor.scroll.find(marked)
  const index = blot ? editor.getIndex(blot) : editor.getSelection()?.index
  return tables.find(table => index !== undefined && table.start <= index && index < table.end)
}

/** Lets rows and columns be selected at the edges of a table. The editor's root tells of it with an event. */
export function setupTableSelection(editor: MemoEditor): void {
  const { root } = editor
  root.addEventListener('click', ({ target }) => {
    for (const each of root.querySelectorAll('table .selected')) each.classList.remove('selected')
    const grip = (target as Element).closest<HTMLElement>('td.ql-ui, th.table-col')
    const row = grip?.parentElement
    if (!grip || !row || !editor.isEnabled()) return
    const isColumn = grip.matches('th')
    if (!isColumn && row.matches('.table-columns')) return
    const marked = isColumn ? grip : row
    marked.classList.add('selected')
    editor.blur()
    select(grip, isColumn)
  })

  function select(grip: HTMLElement, isColumn: boolean) {
    const row = grip.parentElement!
    const table = row.closest('table')!
    const rows = [...table.rows].filter(each => !each.matches('.table-columns'))
    const colIndex = [...row.children].indexOf(grip) - 1
    const cell = isColumn ? (rows[0]?.children[colIndex + 1] ?? grip) : (row.children[1] ?? grip)
    const { left, top } = grip.getBoundingClientRect()
    const { width, height } = cell.getBoundingClientRect()
    const place = { screenX: left, screenY: top, cellWidth: width, cellHeight: height }
    const detail: TableSelection = isColumn
      ? { colIndex, ...place }
      : { rowIndex: rows.indexOf(row as HTMLTableRowElement), ...place }
    root.dispatchEvent(
      new CustomEvent(isColumn ? 'vorra-table-column-select' : 'vorra-table-row-select', { detail }),
    )
  }
}

/** The element of this kind that the selection begins in. */
function selectedWithin(selector: string): Element | null | undefined {
  const node = document.getSelection()?.anchorNode
  return (node instanceof Element ? node : node?.parentElement)?.closest(selector)
}

/** Moves the caret on into the next cell when it comes to the columns or beside a row, where nobody can write. */
export function keepCaretInCells(editor: MemoEditor): void {
  document.addEventListener('selectionchange', () => {
    if (!document.getSelection()!.isCollapsed || !editor.hasFocus() || selectedWithin('td:not(.ql-ui)'))
      return
    const row = selectedWithin('.table-columns')?.nextElementSibling ?? selectedWithin('tr')
    const blot = row && editor.scroll.find(row)
    if (blot) editor.setSelection(editor.getIndex(blot))
  })
}

/**
 * Begins a selection that leaves the first cell towards the columns in that cell again. Browsers begin it in front of the
 * table or in the columns, and what is written over it would come into a column.
 */
export function beginSelectionInCells(editor: MemoEditor): void {
  document.addEventListener('selectionchange', () => {
    const selection = document.getSelection()!
    if (selection.isCollapsed || !editor.hasFocus()) return
    const range = selection.getRangeAt(0)
    const { startContainer, startOffset, endContainer } = range
    const start = startContainer.childNodes[startOffset] ?? startContainer
    const table = start.parentElement!.closest('.table-columns')?.parentElement ?? start
    if (!(table instanceof HTMLTableElement) || !table.contains(endContainer)) return
    range.setStart(table.querySelector('.table-cell-line')!, 0)
  })
}

/**
 * Lets a selection that begins with a table begin in front of it. The editor would begin it in the first column, which
 * can't be edited: browsers then drop whatever is typed.
 */
export function selectTablesFromOutside({ selection }: MemoEditor): void {
  // Every selection that the editor makes or restores passes here, and not each is told by an event.
  const setNativeRange = selection.setNativeRange.bind(selection)
  selection.setNativeRange = (...ends) => {
    setNativeRange(...ends)
    const range = selection.getNativeRange()?.native
    const table = selectedWithin('.table-columns')?.parentElement
    if (table && range instanceof Range && !range.collapsed) range.setStartBefore(table)
  }
}

/** Moves the caret from cell to cell with the Tab key. */
export function walkCellsByTab(editor: MemoEditor): void {
  const walk = (event: KeyboardEvent) => {
    const cell = selectedWithin('td')
    if (event.key !== 'Tab' || !cell) return
    event.preventDefault()
    const cells = [...cell.closest('table')!.querySelectorAll('td:not(.ql-ui)')]
    const line = cells[cells.indexOf(cell) + (event.shiftKey ? -1 : 1)]?.firstElementChild
    const blot = line && editor.scroll.find(line)
    if (blot) editor.setSelection(editor.getIndex(blot))
  }
  // Ahead of the editor, which would write a tab.
  editor.root.addEventListener('keydown', walk, { capture: true })
}
