import type { Node } from '@tiptap/pm/model'
import { NodeSelection, type Selection } from '@tiptap/pm/state'
import { CellSelection, TableMap } from '@tiptap/pm/tables'
import { findBlock } from '../../editing/yjs/relativePositions.ts'

/** Which table somebody has selected something in. One without an id is known by its place and its size. */
interface SelectedTable {
  tableId: string | null
  tablePos: number
  /** Its rows and columns. */
  tableShape: readonly [rows: number, columns: number]
}

/** Cells that somebody has selected, for the others. */
export interface TableCellSelectionState extends SelectedTable {
  /** Rows from `top` up to `bottom`, columns from `left` up to `right`. */
  rect: readonly [top: number, left: number, bottom: number, right: number]
}

/** Whole rows or columns that somebody has selected, for the others. */
export interface TableLineSelectionState extends SelectedTable {
  /** Anything but "row" means columns. */
  orientation: string
  indices: readonly number[]
}

interface Cell {
  pos: number
  size: number
}

/** What this person has selected of a table: cells, or all of it. */
export function getLocalTableCellSelection(doc: Node, selection: Selection): TableCellSelectionState | null {
  if (selection instanceof NodeSelection && isTable(selection.node)) {
    const table = describeTable(selection.node, selection.from)
    return { ...table, rect: [0, 0, ...table.tableShape] }
  }
  if (!(selection instanceof CellSelection)) return null
  const { $anchorCell, $headCell } = selection
  const table = $anchorCell.node(-1)
  const start = $anchorCell.start(-1)
  const { top, left, bottom, right } = TableMap.get(table).rectBetween(
    $anchorCell.pos - start,
    $headCell.pos - start,
  )
  return { ...describeTable(table, start - 1), rect: [top, left, bottom, right] }
}

/** Rows or columns of the table at the position, for the others. Null when the table lacks one of them. */
export function buildTableLineSelection(
  doc: Node,
  position: number,
  orientation: string,
  indices: readonly number[],
): TableLineSelectionState | null {
  const node = doc.nodeAt(position)
  if (!isTable(node) || !indices.length) return null
  const table = describeTable(node, position)
  const [rows, columns] = table.tableShape
  const most = orientation === 'row' ? rows : columns
  if (!indices.every(index => Number.isInteger(index) && index >= 0 && index < most)) return null
  return { ...table, orientation, indices: [...new Set(indices)].sort((one, other) => one - other) }
}

export function cellsOfRemoteCellSelection(doc: Node, selection: TableCellSelectionState): Cell[] {
  const found = locateRemoteTable(doc, selection)
  if (!found) return []
  const map = TableMap.get(found.table)
  const [top, left, bottom, right] = selection.rect
  const isInside = (_cell: number, at: number) => {
    const [row, column] = [Math.floor(at / map.width), at % map.width]
    return top <= row && row < bottom && left <= column && column < right
  }
  return cellsAt(found, [...new Set(map.map.filter(isInside))])
}

/** A merged cell belongs to a selection of lines only when all of its lines do. */
export function cellsOfRemoteLineSelection(doc: Node, selection: TableLineSelectionState): Cell[] {
  const found = locateRemoteTable(doc, selection)
  if (!found) return []
  const map = TableMap.get(found.table)
  const selected = new Set(selection.indices)
  const isInside = (cell: number) => {
    const { top, left, bottom, right } = map.findCell(cell)
    const [first, end] = selection.orientation === 'row' ? [top, bottom] : [left, right]
    for (let line = first; line < end; line++) if (!selected.has(line)) return false
    return true
  }
  return cellsAt(found, [...new Set(map.map)].filter(isInside))
}

function cellsAt({ table, tablePos }: LocatedTable, offsets: readonly number[]): Cell[] {
  // Rows that lack cells, as in the moment after row and column edits that crossed, have zeros in the map.
  return offsets
    .filter(Boolean)
    .sort((one, other) => one - other)
    .map(offset => ({ pos: tablePos + 1 + offset, size: table.nodeAt(offset)!.nodeSize }))
}

interface LocatedTable {
  table: Node
  tablePos: number
}

/** Finds the table in which somebody else has selected something. */
export function locateRemoteTable(
  doc: Node,
  { tableId, tablePos, tableShape }: SelectedTable,
): LocatedTable | null {
  const table = tablePos < doc.content.size ? doc.nodeAt(tablePos) : null
  if (isTable(table) && (table.attrs.id || null) === tableId) {
    const isSame = tableId || String(describeTable(table, tablePos).tableShape) === String(tableShape)
    return isSame ? { table, tablePos } : null
  }
  const found = tableId ? findBlock(doc, tableId) : null
  return found && isTable(found.node) ? { table: found.node, tablePos: found.position } : null
}

function describeTable(table: Node, tablePos: number): SelectedTable {
  const { height, width } = TableMap.get(table)
  return { tableId: table.attrs.id || null, tablePos, tableShape: [height, width] }
}

function isTable(node: Node | null | undefined): node is Node {
  return node?.type.spec.tableRole === 'table'
}

/** Selections come from other people's pages. */
export function isTableCellSelection(value: unknown): value is TableCellSelectionState {
  return isSelectedTable(value) && areCounts((value as TableCellSelectionState).rect, 4)
}

export function isTableLineSelection(value: unknown): value is TableLineSelectionState {
  return isSelectedTable(value) && areCounts((value as TableLineSelectionState).indices)
}

function isSelectedTable(value: unknown): value is SelectedTable {
  if (typeof value !== 'object' || value === null) return false
  const { tableId, tablePos, tableShape } = value as SelectedTable
  return (
    (tableId === null || typeof tableId === 'string') && areCounts([tablePos]) && areCounts(tableShape, 2)
  )
}

function areCounts(value: unknown, length?: number): boolean {
  return (
    Array.isArray(value) &&
    (length === undefined || value.length === length) &&
    value.every(each => Number.isInteger(each) && each >= 0)
  )
}
