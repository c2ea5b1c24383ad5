import type { Editor, RawCommands } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { CellSelection, isInTable, type Rect, selectionCell, tableNodeTypes } from '@tiptap/pm/tables'
import { cellsOfLines } from './cellsOfLines.ts'
import { resolveTable, tableAt } from './resolveTable.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    tableCellAttrs: {
      /** Sets attributes of the selected cells, or of the cell with the caret. */
      setCellAttrs: (attributes: string | Record<string, unknown>, value?: unknown) => ReturnType
    }
  }
}

export const setCellAttrs: RawCommands['setCellAttrs'] =
  (attributes, value) =>
  ({ state, tr }) => {
    if (!isInTable(state)) return false
    const changed = typeof attributes === 'string' ? { [attributes]: value } : attributes
    const set = (cell: Node, pos: number) => {
      if (differs(cell, changed)) tr.setNodeMarkup(pos, null, { ...cell.attrs, ...changed }, cell.marks)
    }
    if (state.selection instanceof CellSelection) state.selection.forEachCell(set)
    else {
      const $cell = selectionCell(state)
      set($cell.nodeAfter!, $cell.pos)
    }
    return true
  }

function differs({ attrs }: Node, changed: Record<string, unknown>): boolean {
  return Object.entries(changed).some(([name, value]) => attrs[name] !== value)
}

/** Sets an attribute in whole rows or columns, or in the one cell that both name. */
export function setCellAttrOnLines(
  editor: Editor,
  tablePos: number,
  rows: number | readonly number[] | undefined,
  columns: number | readonly number[] | undefined,
  name: string,
  value: unknown,
): boolean {
  const table = resolveTable(editor, tablePos)
  if (!table || (rows === undefined && columns === undefined)) return false
  const isOneCell = typeof rows === 'number' && typeof columns === 'number'
  const isInside = isOneCell && rows < table.map.height && columns < table.map.width
  const slot = isInside ? table.map.map[rows * table.map.width + columns] : undefined
  const cells =
    rows === undefined ? cellsOfLines(table, 'column', columns!) : cellsOfLines(table, 'row', rows)
  const named = isOneCell ? [slot].filter(cell => cell !== undefined) : cells
  const { tr } = editor.state
  for (const cell of named) {
    const node = table.node.nodeAt(cell)!
    if (differs(node, { [name]: value })) tr.setNodeAttribute(table.start + cell, name, value)
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return named.length > 0
}

/** Makes the cells of a rectangle header cells where the table has header lines, and plain ones elsewhere. */
export function restoreHeaderCellsInRect(
  transaction: Transaction,
  tablePos: number,
  rect: Rect,
  headers: { row: boolean; column: boolean },
): boolean {
  const table = tableAt(transaction.doc, tablePos)
  if (!table) return false
  const { cell: plain, header_cell: header } = tableNodeTypes(table.node.type.schema)
  const { map } = table
  const clipped = {
    top: Math.max(rect.top, 0),
    left: Math.max(rect.left, 0),
    bottom: Math.min(rect.bottom, map.height),
    right: Math.min(rect.right, map.width),
  }
  let isChanged = false
  for (const offset of map.cellsInRect(clipped)) {
    const { top, left } = map.findCell(offset)
    const node = table.node.nodeAt(offset)!
    const type = (headers.row && top === 0) || (headers.column && left === 0) ? header : plain
    if (node.type === type) continue
    transaction.setNodeMarkup(table.start + offset, type, node.attrs, node.marks)
    isChanged = true
  }
  return isChanged
}
