import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { hashText } from '../../../common/hashText.ts'
import { isMerged } from '../operations/lineCells.ts'
import { isUneven } from '../operations/resolveTable.ts'
import { isBlank } from './ghostCells.ts'

/** What this page has seen of a table. */
interface KnownTable {
  /** The columns of its cells, by the cells' ids: those that are gone, too. A column is named after one of its first cells. */
  columns: Map<string, string>
  /** After which cells other pages may name their columns. */
  names: Set<string>
  /** How it was when all its rows had the same columns. */
  even?: Node
  /** How it was when this page last asked whether it stands still. */
  latest?: Node
  /** This page has made it even after others' changes. */
  isRepaired?: boolean
}

export interface Row {
  index: number
  id: string
  start: number
  cells: readonly Node[]
}

const knownTables = new WeakMap<Y.Doc, Map<string, KnownTable>>()

export function knownTable(state: EditorState, { attrs }: Node): KnownTable {
  const tables = getOrAdd(knownTables, ySyncPluginKey.getState(state)?.doc ?? state.schema, () => new Map())
  return getOrAdd(tables, attrs.id, () => ({ columns: new Map(), names: new Set() }))
}

/** Whether a table has the same cells as before. Letters change none, and must not pay for the rest. */
export function hasSameCells(table: Node, before: Node | undefined): boolean {
  const isSame = (row: Node, other: Node) =>
    row === other ||
    (row.childCount === other.childCount &&
      row.children.every(({ attrs }, at) => attrs.id === other.child(at).attrs.id))
  return (
    before?.childCount === table.childCount &&
    table.children.every((row, at) => isSame(row, before.child(at)))
  )
}

/**
 * Remembers in which columns the cells of a table stand, unless one of its rows lacks a change. After a change of this user, given
 * the table `before`, that is only known of the new cells: others may be about to align theirs.
 */
export function learnColumns(state: EditorState, table: Node, before?: Node) {
  const known = knownTable(state, table)
  const rows = idsIn(table)
  if (isUneven(TableMap.get(table)) || rows.flat().includes(null!)) return
  const names: string[] = []
  for (const row of rows)
    for (const [at, id] of row.entries()) {
      const name = known.columns.get(id)
      if (!name || names[at] === name) continue
      if (names[at] || names.includes(name)) return
      names[at] = name
    }
  const unsure = new Set(before && idsIn(before).flat())
  for (const row of rows)
    for (const [at, id] of row.entries()) {
      names[at] ??= id
      if (!unsure.has(id) || known.columns.has(id)) remember(known, id, names[at])
    }
  if (rows.flat().every(id => known.columns.has(id))) known.even = table
}

function idsIn(table: Node): string[][] {
  return plainRows(table, 0).map(({ cells }) => cells.map(({ attrs }) => attrs.id))
}

export function remember({ columns, names }: KnownTable, cellId: string, column: string) {
  columns.set(cellId, column)
  names.add(column)
}

/** The rows without merged cells, in a table that begins at `pos`. */
export function plainRows(table: Node, pos: number): Row[] {
  const rows: Row[] = []
  let reached = 0
  table.forEach(({ attrs, children: cells }, offset, index) => {
    if (!reached && cells.length && !cells.some(isMerged))
      rows.push({ index, id: attrs.id, start: pos + offset + 2, cells })
    reached = Math.max(reached - 1, 0, ...cells.map(({ attrs }) => attrs.rowspan - 1))
  })
  return rows
}

/** Of a new column, the name tells what it stands behind. */
export const isNew = (name: string) => name.endsWith('+')

/**
 * What stands in the columns of a row, by their names. An empty cell that fills a gap gives way to the one that undo brings back
 * there.
 */
export function cellsByColumn(row: Row, { columns, names }: KnownTable): ReadonlyMap<string, Node> {
  const cells = new Map<string, Node>()
  let last = ''
  for (const cell of row.cells) {
    const { id } = cell.attrs
    const named = columns.has(id) ? id : [...names].find(name => idOfFiller(row, name) === id)
    const name = named && (columns.get(named) ?? named)
    const present = name && cells.get(name)
    last = !name || (present && !isBlank(present) && !isBlank(cell)) ? `${last}+` : name
    if (!present || !isBlank(cell)) cells.set(last, cell)
  }
  return cells
}

/** Several pages may fill the same gap: by this id, all take their cells for one. */
export function idOfFiller({ id }: Row, column: string): string {
  return hashText(`${id} ${column}`).toString(36)
}
