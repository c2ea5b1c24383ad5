import Delta from 'quill-delta'
import type { Cell, CellPlace, TableLines } from './tableLines.ts'

const DEFAULT_WIDTH = 150

const newId = (kind: string) => `${kind}-${Math.random().toString(36).slice(2, 8)}`

const cellLine = (row: string) =>
  [
    '\n',
    { 'table-cell-line': { row, cell: newId('cell'), rowspan: 1, colspan: 1 } satisfies CellPlace },
  ] as const

const columnLine = ['\n', { 'table-col': { width: DEFAULT_WIDTH } }] as const

/** The lines of a new table. */
export function newTable(rows: number, columns: number): Delta {
  const table = new Delta()
  for (let column = 0; column < columns; column++) table.insert(...columnLine)
  for (let row = 0; row < rows; row++) {
    const id = newId('row')
    for (let column = 0; column < columns; column++) table.insert(...cellLine(id))
  }
  return table
}

/** A change of the memo made of steps that are given in any order, each for a place in the memo as it is. */
class Steps {
  private readonly steps: { at: number; length: number; change: Delta }[] = []

  insert(at: number, change: Delta) {
    this.steps.push({ at, length: 0, change })
  }

  delete({ start, end }: { start: number; end: number }) {
    this.steps.push({ at: start, length: end - start, change: new Delta().delete(end - start) })
  }

  /** Makes a merged cell cover fewer or more rows or columns. */
  resize(document: Delta, { start, end, place }: Cell, size: Partial<CellPlace>) {
    const change = new Delta()
    for (const { insert, attributes } of relocated(document.slice(start, end), { ...place, ...size }).ops) {
      change.retain(typeof insert === 'string' ? insert.length : 1, insert === '\n' ? attributes : undefined)
    }
    this.steps.push({ at: start, length: end - start, change })
  }

  toDelta(): Delta {
    const ordered = this.steps.sort((a, b) => a.at - b.at || a.length - b.length)
    let [delta, end] = [new Delta(), 0]
    for (const { at, length, change } of ordered) {
      delta = delta.retain(at - end)
      for (const op of change.ops) delta.push(op)
      end = at + length
    }
    return delta
  }
}

/** The contents of a cell with another place. Its newlines stand apart. */
function relocated(contents: Delta, place: CellPlace): Delta {
  const cell = new Delta()
  contents.eachLine((line, attributes) => {
    cell.ops.push(...line.ops, { insert: '\n', attributes: { ...attributes, 'table-cell-line': place } })
  })
  return cell
}

export function addColumn(document: Delta, table: TableLines, index: number): Delta {
  const steps = new Steps()
  const at = Math.min(index, table.columns.length)
  steps.insert(
    table.columns[at]?.start ?? table.columns.at(-1)?.end ?? table.start,
    new Delta().insert(...columnLine),
  )
  for (const [row, id] of table.rows.entries()) {
    const covering = table.cells.find(
      cell => coversRow(cell, row) && cell.column < at && cell.column + cell.colspan > at,
    )
    if (covering) {
      if (covering.row === row) steps.resize(document, covering, { colspan: covering.colspan + 1 })
      continue
    }
    steps.insert(placeFor(table, row, at), new Delta().insert(...cellLine(id)))
  }
  return steps.toDelta()
}

export function deleteColumn(document: Delta, table: TableLines, index: number): Delta {
  if (table.columns.length <= 1) return new Delta().retain(table.start).delete(table.end - table.start)
  const steps = new Steps()
  if (!table.columns[index]) return new Delta()
  steps.delete(table.columns[index])
  for (const cell of table.cells) {
    if (cell.column > index || cell.column + cell.colspan <= index) continue
    if (cell.colspan > 1) steps.resize(document, cell, { colspan: cell.colspan - 1 })
    else steps.delete(cell)
  }
  return steps.toDelta()
}

export function addRow(document: Delta, table: TableLines, index: number): Delta {
  const steps = new Steps()
  const at = Math.min(index, table.rows.length)
  const id = newId('row')
  const row = new Delta()
  for (let column = 0; column < table.columns.length; column++) {
    const covering = table.cells.find(
      cell =>
        cell.column <= column &&
        cell.column + cell.colspan > column &&
        cell.row < at &&
        cell.row + cell.rowspan > at,
    )
    if (!covering) row.insert(...cellLine(id))
    else if (covering.column === column) steps.resize(document, covering, { rowspan: covering.rowspan + 1 })
  }
  steps.insert(table.cells.find(cell => cell.row === at)?.start ?? table.end, row)
  return steps.toDelta()
}

export function deleteRow(document: Delta, table: TableLines, index: number): Delta {
  if (table.rows.length <= 1) return new Delta().retain(table.start).delete(table.end - table.start)
  const steps = new Steps()
  for (const cell of table.cells) {
    if (!coversRow(cell, index)) continue
    const rowspan = cell.rowspan - 1
    if (cell.row < index) {
      steps.resize(document, cell, { rowspan })
      continue
    }
    steps.delete(cell)
    if (!rowspan) continue
    // A merged cell goes on in the row below.
    const place = { ...cell.place, row: table.rows[index + 1], rowspan }
    steps.insert(
      placeFor(table, index + 1, cell.column),
      relocated(document.slice(cell.start, cell.end), place),
    )
  }
  return steps.toDelta()
}

const coversRow = (cell: Cell, row: number) => cell.row <= row && cell.row + cell.rowspan > row

/** Where a new cell of this row and column begins. */
function placeFor(table: TableLines, row: number, column: number): number {
  const cells = table.cells.filter(cell => cell.row === row)
  return cells.find(cell => cell.column >= column)?.start ?? cells.at(-1)?.end ?? table.end
}
