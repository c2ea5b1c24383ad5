import Delta, { type Op } from 'quill-delta'
import type { CellPlace } from './tableLines.ts'
import { type Line, readLines, readTables } from './tableLines.ts'

/**
 * A change of the user as it may be made: a deletion takes whole tables or words out of their cells, but no cells out of
 * a table, and it doesn't pull words from outside into one. Lines that join in a cell become lines of that cell.
 */
export function keepTablesWhole(document: Delta, change: Delta): Delta {
  const hasTable = document.ops.some(({ attributes }) => attributes?.['table-cell-line'])
  if (!hasTable || !change.ops.some(op => op.delete || addsLines(op))) return change

  const lines = readLines(document)
  const tables = readTables(document)
  const safe = new Delta()
  let index = 0
  let keptNewline = false
  for (const op of change.ops) {
    if (op.delete) {
      const end = index + op.delete
      for (const newline of newlinesToKeep({ start: index, end }, lines, tables)) {
        safe.delete(newline - index).retain(1)
        index = newline + 1
        keptNewline = true
      }
      safe.delete(end - index)
      index = end
    } else if (op.retain) {
      // What follows would suit the line that the deletion was to make.
      safe.retain(op.retain, keptNewline ? undefined : op.attributes)
      index += Number(op.retain)
    } else
      safe.push(
        addsLines(op)
          ? withinCell(
              op,
              lines.find(line => line.end > index),
            )
          : op,
      )
  }
  return safe.chop()
}

const addsLines = ({ insert }: Op) => typeof insert === 'string' && insert.includes('\n')

function withinCell(op: Op, line: Line | undefined): Op {
  const place = line?.attributes['table-cell-line']
  if (!place) return op
  const { header, list, blockquote, 'table-col': column, ...formats } = op.attributes ?? {}
  return { ...op, attributes: { ...formats, 'table-cell-line': place } }
}

type Stretch = Pick<Line, 'start' | 'end'>

function newlinesToKeep(deleted: Stretch, lines: Line[], tables: Stretch[]): number[] {
  const isWithin = ({ start, end }: Stretch) => deleted.start <= start && end <= deleted.end
  const goneTables = tables.filter(isWithin)
  const rest = lines.filter(
    line => !goneTables.some(table => table.start <= line.start && line.end <= table.end),
  )
  /** Whether words in front of the deletion have no newline yet. */
  let hasWords = false
  return rest.flatMap((line, at) => {
    const newline = line.end - 1
    if (newline < deleted.start || newline >= deleted.end) return []
    hasWords ||= !isWithin(line)
    if (mayJoin(line, rest[at + 1], !hasWords && deleted.end === line.end)) return []
    hasWords = false
    return [newline]
  })
}

function mayJoin(line: Line, next: Line | undefined, isGone: boolean): boolean {
  const [cell, nextCell] = [cellOf(line), cellOf(next)]
  if (cell) return cell === nextCell && cell !== 'column'
  return !nextCell || isGone
}

/** Names the cell of a table line; nothing for other lines. */
function cellOf(line: Line | undefined): string | undefined {
  const place = line?.attributes['table-cell-line'] as CellPlace | undefined
  if (place) return `${place.row} ${place.cell}`
  return line && 'table-col' in line.attributes ? 'column' : undefined
}
