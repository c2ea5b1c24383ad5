import type Delta from 'quill-delta'
import type { AttributeMap } from 'quill-delta'

/** Where a line of a table belongs. */
export interface CellPlace {
  row: string
  cell: string
  rowspan?: number | string
  colspan?: number | string
}

/** A line of a memo with its newline. */
export interface Line {
  start: number
  end: number
  attributes: AttributeMap
}

/** A cell with the positions in the memo that it takes, and in the table. */
export interface Cell extends Line {
  place: CellPlace
  row: number
  column: number
  rowspan: number
  colspan: number
}

/** A table as it stands in the memo. */
export interface TableLines {
  start: number
  end: number
  /** One line for each column. */
  columns: Line[]
  /** The ids of its rows. */
  rows: string[]
  cells: Cell[]
}

const isTableLine = ({ attributes }: Line) => 'table-col' in attributes || 'table-cell-line' in attributes

export function readLines(document: Delta): Line[] {
  const lines: Line[] = []
  let [start, index] = [0, 0]
  for (const { insert, attributes = {} } of document.ops) {
    const text = typeof insert === 'string' ? insert : '*'
    for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
      lines.push({ start, end: index + at + 1, attributes })
      start = index + at + 1
    }
    index += text.length
  }
  return lines
}

/** Every table of the memo. */
export function readTables(document: Delta): TableLines[] {
  const tables: Line[][] = []
  let last: Line | undefined
  for (const line of readLines(document)) {
    if (isTableLine(line)) {
      const isNew =
        !last || !isTableLine(last) || ('table-col' in line.attributes && !('table-col' in last.attributes))
      if (isNew) tables.push([])
      tables.at(-1)!.push(line)
    }
    last = line
  }
  return tables.map(readTable)
}

function readTable(lines: Line[]): TableLines {
  const columns = lines.filter(line => 'table-col' in line.attributes)
  const cells: Cell[] = []
  const rows: string[] = []
  /** Until which row each column is taken from above. */
  const taken: number[] = []
  for (const line of lines.slice(columns.length)) {
    const place = line.attributes['table-cell-line'] as CellPlace
    const last = cells.at(-1)
    if (last?.place.cell === place.cell && last.place.row === place.row) {
      last.end = line.end
      continue
    }
    if (last?.place.row !== place.row) rows.push(place.row)
    const row = rows.length - 1
    let column = last?.row === row ? last.column + last.colspan : 0
    while ((taken[column] ?? 0) > row) column++
    const [rowspan, colspan] = [Number(place.rowspan) || 1, Number(place.colspan) || 1]
    for (let each = column; each < column + colspan; each++) taken[each] = row + rowspan
    cells.push({ ...line, place, row, column, rowspan, colspan })
  }
  return { start: lines[0].start, end: lines.at(-1)!.end, columns, rows, cells }
}
