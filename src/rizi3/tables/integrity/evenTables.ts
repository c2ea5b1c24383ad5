import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { type Problem, TableMap } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { findBlock, relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import type { LocalChange, Repair } from '../../editing/yjs/repairDocument.ts'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'
import { isMerged } from '../operations/lineCells.ts'
import { isUneven } from '../operations/resolveTable.ts'
import { type Columns, columnsBefore, fillRows, missingCells, startOfRow } from './fillRows.ts'
import { ghostCells, watchGrowth } from './ghostCells.ts'

/**
 * Makes tables rectangular. A local edit repairs only the tables that it made uneven itself.
 *
 * Row and column edits that cross leave rows without the new column. Such a row belongs to the client that wrote it, which
 * repeats the column there (`repeatCellChanges`): a cell that somebody else filled in would come on top of that. Whatever
 * this client hasn't repeated by its turn, it fills. Rows of clients that have left are anybody's.
 */
export function evenTables(state: EditorState, change?: LocalChange): ReturnType<Repair> {
  const { tr } = state
  let isWaiting = false
  for (const { table, pos } of tablesIn(state.doc, change).reverse()) {
    watchGrowth(table)
    const columns = columnsBefore(state, table)
    if (!TableMap.get(table).problems || (change && wasUneven(change.before, table))) continue
    // Others are uneven from the start, and their cells stand where their merged cells say.
    if (columns.size) {
      endAboveFullRows(tr, pos)
      leaveDeletedColumns(tr, pos)
    }
    const writers = change ? [] : writersOfShortRows(state, tr.doc.nodeAt(pos)!, pos)
    isWaiting ||= writers.includes('other')
    if (!writers.includes('other')) dropUnusedColumns(tr, pos)
    if (writers.some(writer => writer !== 'gone')) {
      fillRows(tr, pos, columns, row => writers[row] === 'own')
    } else makeEven(tr, pos, columns)
  }
  if (tr.docChanged) return tr.setMeta('tableGhostCellTrim', true)
  return isWaiting ? 'later' : null
}

function tablesIn(doc: Node, change?: LocalChange): { table: Node; pos: number }[] {
  const found = new Map<number, Node>()
  const collect = (node: Node, pos: number) => {
    const isTable = node.type.spec.tableRole === 'table'
    if (isTable) found.set(pos, node)
    return !isTable && !node.isTextblock
  }
  if (!change) doc.descendants(collect)
  for (const { newRange } of change?.ranges ?? []) doc.nodesBetween(newRange.from, newRange.to, collect)
  return [...found].map(([pos, table]) => ({ table, pos })).sort((one, other) => one.pos - other.pos)
}

function wasUneven(before: Node, { attrs }: Node): boolean {
  const table = attrs.id && findBlock(before, attrs.id)?.node
  return Boolean(table) && isUneven(TableMap.get(table))
}

/** For each row that lacks cells, who wrote it. */
function writersOfShortRows(state: EditorState, table: Node, pos: number): ('own' | 'other' | 'gone')[] {
  const shared = ySyncPluginKey.getState(state)?.doc
  const writers: ReturnType<typeof writersOfShortRows> = []
  for (const { row } of missingCells(table)) {
    const writer = relativePositionAt(state, startOfRow(table, pos, row))?.item?.client
    if (shared && writer === shared.clientID) writers[row] = 'own'
    else writers[row] = shared && awarenessStatesOf(shared).has(writer!) ? 'other' : 'gone'
  }
  return writers
}

function makeEven(tr: Transaction, pos: number, columns: Columns) {
  const table = tr.doc.nodeAt(pos)!
  for (const ghost of ghostCells(table).sort((one, other) => other - one)) {
    tr.delete(pos + 1 + ghost, pos + 1 + ghost + table.nodeAt(ghost)!.nodeSize)
  }
  shrinkSpans(tr, pos)
  fillRows(tr, pos, columns)
  evenWidths(tr, pos)
}

/**
 * Takes back columns in which no cell begins. A wrong `colspan` makes hundreds of them, and the other rows would be filled
 * with as many cells.
 */
function dropUnusedColumns(tr: Transaction, pos: number) {
  const table = tr.doc.nodeAt(pos)!
  if (!missingCells(table).length) return
  const map = TableMap.get(table)
  const used = new Set(
    map.map.flatMap((cell, at) => (cell && cell !== map.map[at - 1] ? at % map.width : [])),
  )
  for (const cell of new Set(map.map)) {
    const { colspan, colwidth } = table.nodeAt(cell)!.attrs
    if (!cell || colspan === 1) continue
    const left = map.colCount(cell)
    const isUsed = (_: unknown, at: number) => used.has(left + at)
    const kept = Array.from({ length: colspan }).filter(isUsed).length
    if (kept === colspan) continue
    tr.setNodeAttribute(pos + 1 + cell, 'colspan', kept)
    tr.setNodeAttribute(pos + 1 + cell, 'colwidth', colwidth?.filter(isUsed) ?? null)
  }
}

/** For each row, the offsets of the cells that cover its places. */
function cellsOfRows({ map, width, height }: TableMap): number[][] {
  return Array.from({ length: height }, (_, row) => map.slice(row * width, (row + 1) * width).filter(Boolean))
}

/**
 * Ends merged cells above rows that are full without them. Somebody moved or added such a row before hearing of the merge,
 * and its cells would be pushed into other columns.
 */
function endAboveFullRows(tr: Transaction, pos: number) {
  const map = TableMap.get(tr.doc.nodeAt(pos)!)
  const rows = cellsOfRows(map)
  const isReached = (row: number) => rows[row].some(cell => rows[row - 1]?.includes(cell))
  const full = Math.max(...rows.map((cells, row) => (isReached(row) ? 0 : cells.length)))
  for (const cell of new Set(rows.flat())) {
    const { top, bottom, left, right } = map.findCell(cell)
    const end = rows.findIndex(
      ({ length }, row) => row > top && row < bottom && length - (right - left) >= full,
    )
    if (end > 0) tr.setNodeAttribute(pos + 1 + cell, 'rowspan', end - top)
  }
}

/**
 * Takes columns from merged cells that somebody deleted before hearing of the merge: there, rows are wider than those without
 * merged cells.
 */
function leaveDeletedColumns(tr: Transaction, pos: number) {
  const table = tr.doc.nodeAt(pos)!
  const rows = cellsOfRows(TableMap.get(table))
  const isPlain = (cell: number) => !isMerged(table.nodeAt(cell)!)
  const full = Math.max(...rows.map(cells => (cells.every(isPlain) ? cells.length : 0)))
  for (const [row, cells] of rows.entries()) {
    let excess = full && cells.length - full
    for (const cell of new Set(cells)) {
      const { colspan, colwidth } = table.nodeAt(cell)!.attrs
      const kept = Math.max(1, colspan - excess)
      if (kept >= colspan || rows[row - 1]?.includes(cell)) continue
      tr.setNodeAttribute(pos + 1 + cell, 'colspan', kept)
      tr.setNodeAttribute(pos + 1 + cell, 'colwidth', colwidth?.slice(0, kept) ?? null)
      excess -= colspan - kept
    }
  }
}

/** Shrinks merged cells that cover others or reach out of the table. */
function shrinkSpans(tr: Transaction, pos: number) {
  const whole = tr.doc.nodeAt(pos)!
  for (const problem of TableMap.get(whole).problems ?? []) {
    if (problem.type !== 'overlong_rowspan') continue
    const { rowspan } = whole.nodeAt(problem.pos)!.attrs
    tr.setNodeAttribute(pos + 1 + problem.pos, 'rowspan', rowspan - problem.n)
  }
  for (;;) {
    const table = tr.doc.nodeAt(pos)!
    const problem = TableMap.get(table).problems?.find(isOfSpan)
    const { rowspan = 1, colspan = 1, colwidth } = problem ? table.nodeAt(problem.pos)!.attrs : {}
    const cell = pos + 1 + (problem?.pos ?? 0)
    if (rowspan > 1) tr.setNodeAttribute(cell, 'rowspan', rowspan - 1)
    else if (colspan === 1) return
    else {
      tr.setNodeAttribute(cell, 'colspan', colspan - 1)
      tr.setNodeAttribute(cell, 'colwidth', colwidth?.slice(0, -1) ?? null)
    }
  }
}

const isOfSpan = (problem: Problem) => problem.type === 'collision' || problem.type === 'overlong_rowspan'

function evenWidths(tr: Transaction, pos: number) {
  for (const problem of TableMap.get(tr.doc.nodeAt(pos)!).problems ?? []) {
    if (problem.type !== 'colwidth mismatch') continue
    tr.setNodeAttribute(pos + 1 + problem.pos, 'colwidth', problem.colwidth)
  }
}
