import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { isUneven } from '../operations/resolveTable.ts'

/** The columns of a table's cells, by the cells' ids. */
export type Columns = ReadonlyMap<string, number>

/** The tables of each Y.Doc as this client last saw them even, by id. */
const evenTables = new WeakMap<object, Map<string, Node>>()

/** In which columns the cells of an uneven table stood when this client last saw it even. */
export function columnsBefore(state: EditorState, table: Node): Columns {
  const tables = getOrAdd(evenTables, ySyncPluginKey.getState(state)?.doc ?? state.schema, () => new Map())
  if (!isUneven(TableMap.get(table))) tables.set(table.attrs.id, table)
  const before: Node | undefined = tables.get(table.attrs.id)
  if (!before || before === table) return new Map()
  const map = TableMap.get(before)
  return new Map([...new Set(map.map)].map(cell => [before.nodeAt(cell)!.attrs.id, map.colCount(cell)]))
}

/**
 * Adds the missing cells, of the type of the row's last cell. Cells that are known stay below those that they stood below
 * before, so that no value gets another title: a deleted column may have stayed in a row that became a header meanwhile.
 */
export function fillRows(tr: Transaction, pos: number, columns: Columns, isMeant = (_row: number) => true) {
  const table = tr.doc.nodeAt(pos)!
  const map = TableMap.get(table)
  const missing = missingCells(table)
  const columnOf = (cell: number) => columns.get(table.nodeAt(cell)!.attrs.id)
  const order = table.children
    .flatMap((_, row) => (missing.some(problem => problem.row === row) ? [] : [row]))
    .map(row => map.map.slice(row * map.width, (row + 1) * map.width).map(columnOf))
    .reduce((best, columns) => (knownIn(columns) > knownIn(best) ? columns : best), [])
  for (const { row, n } of missing.reverse()) {
    if (!isMeant(row)) continue
    const node = table.child(row)
    const start = startOfRow(table, pos, row) + 1
    const places: number[] = []
    node.forEach((_, offset) => {
      const cell = start + offset - pos - 1
      const column = columnOf(cell)
      if (column === undefined) return
      const at = map.colCount(cell) + places.length
      const gap = (order.includes(column) ? order.indexOf(column, at) : column) - at
      if (gap > 0 && places.length + gap <= n) places.push(...Array(gap).fill(start + offset))
    })
    while (places.length < n) places.push(start + node.content.size)
    const type = node.lastChild?.type ?? node.type.schema.nodes.tableCell
    for (const place of places.reverse()) tr.insert(place, type.createAndFill()!)
  }
}

/** How many cells are known. A row that somebody has just added tells nothing of the others. */
export function knownIn(columns: readonly (number | undefined)[]): number {
  return columns.filter(column => column !== undefined).length
}

export function missingCells(table: Node) {
  return TableMap.get(table).problems?.filter(problem => problem.type === 'missing') ?? []
}

export function startOfRow(table: Node, pos: number, row: number): number {
  return table.content.content.slice(0, row).reduce((start, { nodeSize }) => start + nodeSize, pos + 1)
}
