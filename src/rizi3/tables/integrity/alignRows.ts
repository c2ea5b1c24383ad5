import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { cellAround } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { childrenOf, typeOf } from '../../collab/binding/sharedItems.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import { isBlank } from './ghostCells.ts'
import {
  cellsByColumn,
  idOfFiller,
  isNew,
  knownTable,
  plainRows,
  type Row,
  remember,
} from './knownColumns.ts'

/**
 * Gives rows that lack a change the columns of the row with the oldest cells, which everybody has who has the table. Yjs
 * changes a column cell by cell: rows that somebody adds, moves, makes titles or brings back at the same moment stay as they
 * were. Whoever wrote such a row knows its columns, and aligns it at once; what is left then is for `anybody`.
 */
export function alignRows(state: EditorState, tr: Transaction, pos: number, anybody = false) {
  const table = tr.doc.nodeAt(pos)!
  const rows = plainRows(table, pos)
  const shared = sharedTable(state, pos)
  const haveIds = rows.every(({ id, cells }) => id && cells.every(({ attrs }) => attrs.id))
  if (!shared || !rows.length || !haveIds) return

  const known = knownTable(state, table)
  const oldest = oldestRow(rows, shared)
  for (const { attrs } of oldest.cells) known.names.add(attrs.id)
  const columns = new Map(rows.map(row => [row, cellsByColumn(row, known)]))
  const namesIn = (row: Row) => [...columns.get(row)!.keys()]
  // New columns get their names in the rows that have them.
  const order = [...columns.get(oldest)!].map(([name, { attrs }]) => (isNew(name) ? attrs.id : name))
  const oldNames = namesIn(oldest).join()
  const alike = rows.filter(row => namesIn(row).join() === oldNames)
  for (const row of alike) {
    const cells = [...columns.get(row)!.values()]
    columns.set(row, new Map(cells.map((cell, at) => [order[at], cell])))
    for (const [at, { attrs }] of cells.entries()) remember(known, attrs.id, order[at])
  }

  for (const row of rows) columns.set(row, withMissingNames(columns.get(row)!, order))

  const isOwn = ({ index }: Row) => shared.get(index)._item!.id.client === shared.doc!.clientID
  // All pages take the same one of several cells that fill a gap.
  const isFilledTwice = (row: Row) => columns.get(row)!.size < row.cells.length
  const isLate = (row: Row) => {
    const names = namesIn(row)
    const isMoved = names.some((name, at) => order[at] !== name && order.includes(name))
    return !names.some(isNew) && (row.cells.length !== order.length || isMoved)
  }
  const changed = new Set(rows.filter(row => (anybody || isOwn(row) || isFilledTwice(row)) && isLate(row)))
  // A column that somebody deletes while others write in it stays.
  for (const row of [...changed]) {
    const names = namesIn(row)
    for (const [at, name] of names.entries()) {
      if (order.includes(name) || isBlank(columns.get(row)!.get(name)!)) continue
      const left = names.slice(0, at).findLast(other => order.includes(other))
      order.splice(left ? order.indexOf(left) + 1 : 0, 0, name)
      for (const other of alike) changed.add(other)
    }
  }

  // The last ones first, which leaves the places of the others.
  for (const row of rows.reverse()) {
    if (!changed.has(row)) continue
    const own = columns.get(row)!
    const { type } = row.cells.at(-1)!
    const fill = (name: string) => type.createAndFill({ id: idOfFiller(row, name) })!
    replaceCells(
      tr,
      row,
      order.map(name => own.get(name) ?? fill(name)),
    )
  }
}

/** Where a row has as many new cells as it lacks columns, those are theirs. Of a new row, nothing is known. */
function withMissingNames(cells: ReadonlyMap<string, Node>, order: readonly string[]) {
  const names = [...cells.keys()]
  const missing = order.filter(name => !cells.has(name))
  const isSure = names.filter(isNew).length === missing.length && !names.every(isNew)
  return isSure
    ? new Map([...cells].map(([name, cell]) => [isNew(name) ? missing.shift()! : name, cell]))
    : cells
}

function sharedTable(state: EditorState, pos: number): Y.XmlElement | null {
  const place = relativePositionAt(state, pos + 1)
  const { store } = (ySyncPluginKey.getState(state)?.doc as Y.Doc | undefined) ?? {}
  return (store && place?.type && typeOf(Y.getItem(store, place.type))) || null
}

/** The row with the oldest of the cells that were written with the table. */
function oldestRow(rows: readonly Row[], shared: Y.XmlElement): Row {
  const writer = shared._item!.id.client
  const ageOf = ({ index }: Row) => {
    const cells = childrenOf(shared.get(index) as Y.XmlElement)
    return Math.min(...cells.map(({ id }) => (id.client === writer ? id.clock : Number.MAX_VALUE)))
  }
  const ages = new Map(rows.map(row => [row, ageOf(row)]))
  return rows.reduce((oldest, row) => (ages.get(row)! < ages.get(oldest)! ? row : oldest))
}

/** Leaves the cells at both ends alone that stay. The caret goes along with its cell. */
function replaceCells(tr: Transaction, { start, cells: before }: Row, after: readonly Node[]) {
  const count = Math.min(before.length, after.length)
  let [first, same] = [0, 0]
  while (first < count && before[first] === after[first]) first++
  while (same < count - first && before.at(-1 - same) === after.at(-1 - same)) same++
  const sizeOf = (nodes: readonly Node[]) => nodes.reduce((size, { nodeSize }) => size + nodeSize, 0)
  const from = start + sizeOf(before.slice(0, first))
  const replaced = before.slice(first, before.length - same)
  const added = after.slice(first, after.length - same)
  if (!replaced.length && !added.length) return
  const { empty, $head } = tr.selection
  const $cell = empty ? cellAround($head) : null
  tr.replaceWith(from, from + sizeOf(replaced), added)
  const at = $cell ? added.indexOf($cell.nodeAfter!) : -1
  if (at < 0) return
  const cellPos = from + sizeOf(added.slice(0, at))
  tr.setSelection(Selection.near(tr.doc.resolve(cellPos + $head.pos - $cell!.pos)))
}
