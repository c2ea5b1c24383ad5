import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { type Problem, TableMap } from '@tiptap/pm/tables'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import type { LocalChange, Repair } from '../../editing/yjs/repairDocument.ts'
import { isUneven } from '../operations/resolveTable.ts'
import { alignRows } from './alignRows.ts'
import { ghostCells, watchGrowth } from './ghostCells.ts'
import { hasSameCells, knownTable, learnColumns } from './knownColumns.ts'

/** After a colleague's change, brings the rows that this page wrote in line with it. */
export function alignOwnRows(state: EditorState, change?: LocalChange): Transaction {
  const { tr } = state
  for (const { table, pos } of tablesIn(state.doc, change)) {
    if (hasSameCells(table, knownTable(state, table).even)) continue
    if (change) learnColumns(state, table, findBlock(change.before, table.attrs.id)?.node)
    else alignRows(state, tr, pos)
  }
  return tr
}

/**
 * Makes tables rectangular that stay uneven. A local edit repairs the tables that it made uneven itself, and those that are
 * uneven although this page has repaired them: pages that hear of each other late would undo each other's repairs for ever.
 */
export function evenTables(state: EditorState, change?: LocalChange): ReturnType<Repair> {
  const { tr } = state
  // Rows that others write are theirs to align.
  if (change?.isRepair) return null
  let isWaiting = false
  for (const { table, pos } of tablesIn(state.doc, change)) {
    const known = knownTable(state, table)
    if (!change?.isText) watchGrowth(table)
    else if (!known.isRepaired) continue
    const isEven = !isUneven(TableMap.get(table))
    // The same cells are uneven when a merged one has changed its span.
    if (!change && !(isEven && hasSameCells(table, known.even))) {
      // Others may be about to align their rows.
      const standsStill = hasSameCells(table, known.latest)
      known.latest = table
      isWaiting ||= !standsStill
      if (!standsStill) continue
      // Others are uneven from the start, and their cells stand where their merged cells say.
      if (known.even) endAboveFullRows(tr, pos, known.even)
      alignRows(state, tr, pos, true)
      if (tr.doc.nodeAt(pos) === table) learnColumns(state, table)
      if (!isEven) known.isRepaired = true
    }
    if (!TableMap.get(table).problems || (change && !known.isRepaired && wasUneven(table, change))) continue
    trimGhosts(tr, pos)
    dropUnusedColumns(tr, pos)
    shrinkSpans(tr, pos)
    fillRows(tr, pos)
    evenWidths(tr, pos)
  }
  if (tr.docChanged) return tr.setMeta('tableGhostCellTrim', true)
  return isWaiting ? 'later' : null
}

function wasUneven({ attrs }: Node, { before }: LocalChange): boolean {
  const table = attrs.id && findBlock(before, attrs.id)?.node
  return table ? isUneven(TableMap.get(table)) : false
}

/** The last ones first, whose repair leaves the positions of the others. */
function tablesIn(doc: Node, change?: LocalChange): { table: Node; pos: number }[] {
  const found = new Map<number, Node>()
  const collect = (node: Node, pos: number) => {
    const isTable = node.type.spec.tableRole === 'table'
    if (isTable) found.set(pos, node)
    return !isTable && !node.isTextblock
  }
  if (!change) doc.descendants(collect)
  for (const { newRange } of change?.ranges ?? []) doc.nodesBetween(newRange.from, newRange.to, collect)
  return [...found].map(([pos, table]) => ({ table, pos })).sort((one, other) => other.pos - one.pos)
}

function trimGhosts(tr: Transaction, pos: number) {
  const table = tr.doc.nodeAt(pos)!
  for (const ghost of ghostCells(table).sort((one, other) => other - one)) {
    tr.delete(pos + 1 + ghost, pos + 1 + ghost + table.nodeAt(ghost)!.nodeSize)
  }
}

/** Adds the missing cells, of the type of the row's last cell. */
function fillRows(tr: Transaction, pos: number) {
  const table = tr.doc.nodeAt(pos)!
  const missing = TableMap.get(table).problems?.filter(problem => problem.type === 'missing') ?? []
  for (const { row, n } of missing.reverse()) {
    const { lastChild, type } = table.child(row)
    const cell = lastChild?.type ?? type.schema.nodes.tableCell
    const end = table.children.slice(0, row + 1).reduce((end, { nodeSize }) => end + nodeSize, pos)
    tr.insert(
      end,
      Array.from({ length: n }, () => cell.createAndFill()!),
    )
  }
}

/**
 * Takes back columns in which no cell begins. A wrong `colspan` makes hundreds of them, and the other rows would be filled
 * with as many cells.
 */
function dropUnusedColumns(tr: Transaction, pos: number) {
  const table = tr.doc.nodeAt(pos)!
  const map = TableMap.get(table)
  if (!map.problems?.some(({ type }) => type === 'missing')) return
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
 * and its cells would be pushed into other columns. Where a merged cell still ends with the same row as `before`, those in
 * between were added beside it, and the table has lost a column.
 */
function endAboveFullRows(tr: Transaction, pos: number, before: Node) {
  const table = tr.doc.nodeAt(pos)!
  const map = TableMap.get(table)
  const rows = cellsOfRows(map)
  const isReached = (row: number) => rows[row].some(cell => rows[row - 1]?.includes(cell))
  const full = Math.max(...rows.map((cells, row) => (isReached(row) ? 0 : cells.length)))
  const lastRows = new Map(
    before.children.flatMap(({ children }, top) =>
      children.map(({ attrs }) => [attrs.id, before.child(top + attrs.rowspan - 1)]),
    ),
  )
  for (const cell of new Set(rows.flat())) {
    const { top, bottom, left, right } = map.findCell(cell)
    const last = table.child(bottom - 1)
    const lastBefore = lastRows.get(table.nodeAt(cell)!.attrs.id)
    if (lastBefore?.attrs.id === last.attrs.id && last.childCount <= lastBefore!.childCount) continue
    const end = rows.findIndex(
      ({ length }, row) => row > top && row < bottom && length - (right - left) >= full,
    )
    if (end > 0) tr.setNodeAttribute(pos + 1 + cell, 'rowspan', end - top)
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
