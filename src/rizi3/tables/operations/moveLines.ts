import type { Editor } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'
import { restoreHeaderCellsInRect } from './cellAttrs.ts'
import {
  hasHeaderLine,
  isUneven,
  type LineOrientation,
  lineCount,
  resolveTable,
  type TableInfo,
} from './resolveTable.ts'

/** Grows a set of lines until no merged cell reaches out of it. */
export function expandLinesOverMergedSpans(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: readonly number[],
): number[] {
  const table = resolveTable(editor, tablePos)
  return table ? expandLines(table, orientation, indices) : []
}

export function expandLines(
  table: TableInfo,
  orientation: LineOrientation,
  indices: readonly number[],
): number[] {
  const count = lineCount(table, orientation)
  const lines = new Set(indices.filter(index => index >= 0 && index < count))
  const spans = [...new Set(table.map.map)]
    .map(cell => table.map.findCell(cell))
    .map(({ top, bottom, left, right }) => (orientation === 'row' ? [top, bottom] : [left, right]))
    .filter(([first, end]) => end - first > 1)
  for (let size = 0; size !== lines.size; ) {
    size = lines.size
    for (const [first, end] of spans) {
      const span = Array.from({ length: end - first }, (_, at) => first + at)
      if (span.some(line => lines.has(line))) for (const line of span) lines.add(line)
    }
  }
  return [...lines].sort((one, other) => one - other)
}

/** The order of all lines after some of them moved as one block: at each new place, the line's old index. */
export function planLineReorder(
  count: number,
  movingIndices: readonly number[],
  anchor: number,
  target: number,
): number[] | null {
  const moving = sorted(movingIndices)
  if (moving.length < 2 || !moving.includes(anchor) || moving.includes(target)) return null
  if ([...moving, target].some(index => !(index >= 0 && index < count))) return null
  return orderAfterMove(count, moving, anchor, target)
}

function orderAfterMove(count: number, moving: number[], anchor: number, target: number): number[] {
  const insertion = target > anchor ? target + 1 : target
  const order = Array.from({ length: count }, (_, index) => index).filter(index => !moving.includes(index))
  order.splice(insertion - moving.filter(index => index < insertion).length, 0, ...moving)
  return order
}

/** Moves several lines as one block, beyond the target line. Refuses when that would cut a merged cell. */
export function moveLinesTo(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: readonly number[],
  anchor: number,
  target: number,
  callback?: (newIndices: number[]) => void,
): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  if (!table) return false
  const moving = expandLines(table, orientation, indices)
  if (moving.length !== new Set(indices).size) return false
  const targets = expandLines(table, orientation, [target])
  const beyond = target > anchor ? targets.at(-1) : targets[0]
  const order = planLineReorder(lineCount(table, orientation), moving, anchor, beyond ?? -1)
  return order !== null && reorderLines(editor, table, orientation, order, moving, callback)
}

/** Moves one line beyond another one, each together with the lines that merged cells tie to it. */
export function moveLineTo(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
  target: number,
  callback?: (newIndices: number[]) => void,
): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  if (!table) return false
  const moving = expandLines(table, orientation, [index])
  const targets = expandLines(table, orientation, [target])
  if (!moving.length || !targets.length || moving.includes(target)) return false
  const beyond = target > index ? targets.at(-1)! : targets[0]
  const order = orderAfterMove(lineCount(table, orientation), moving, index, beyond)
  return reorderLines(editor, table, orientation, order, moving, callback)
}

function reorderLines(
  editor: Editor,
  table: TableInfo,
  orientation: LineOrientation,
  order: number[],
  moving: number[],
  callback?: (newIndices: number[]) => void,
): boolean {
  const { node, pos, start, map } = table
  if (node.childCount !== map.height || order.every((index, at) => index === at)) return false
  const rows =
    orientation === 'row' ? order.map(index => node.child(index)) : withColumnsInOrder(table, order)
  const reordered = node.copy(Fragment.from(rows))
  if (isUneven(TableMap.get(reordered))) return false

  const headers = { row: hasHeaderLine(table, 'row'), column: hasHeaderLine(table, 'column') }
  const { tr } = editor.state
  replaceRows(tr, start, node, reordered)
  if (headers.row || headers.column) {
    // Of a header line that moved away, the cells become plain; those that took its place become header cells.
    const { width, height } = map
    restoreHeaderCellsInRect(tr, pos, { top: 0, left: 0, bottom: height, right: width }, headers)
  }
  editor.view.dispatch(tr)
  callback?.(moving.map(index => order.indexOf(index)))
  return true
}

function withColumnsInOrder({ node, map }: TableInfo, order: number[]): Node[] {
  const placeOf = new Map(order.map((index, at) => [index, at]))
  let offset = 0
  return node.content.content.map(row => {
    let at = offset + 1
    const cells = row.content.content.map(cell => {
      const place = placeOf.get(map.colCount(at))!
      at += cell.nodeSize
      return { cell, place }
    })
    offset += row.nodeSize
    return row.copy(
      Fragment.from(cells.sort((one, other) => one.place - other.place).map(({ cell }) => cell)),
    )
  })
}

/** Leaves the rows at both ends alone that stay the same, with all positions in them. */
function replaceRows(
  tr: Editor['state']['tr'],
  start: number,
  { content: before }: Node,
  { content: after }: Node,
) {
  const isSame = (row: number) => before.child(row) === after.child(row)
  let [first, end] = [0, before.childCount]
  while (first < end && isSame(first)) first++
  while (end > first && isSame(end - 1)) end--
  const from = start + sizeOf(before, 0, first)
  tr.replaceWith(from, from + sizeOf(before, first, end), after.content.slice(first, end))
}

function sizeOf(rows: Fragment, from: number, to: number): number {
  return rows.content.slice(from, to).reduce((size, row) => size + row.nodeSize, 0)
}

function sorted(indices: readonly number[]): number[] {
  return [...new Set(indices)].sort((one, other) => one - other)
}
