import { toEpochMs } from '../model/dates.ts'
import { isDateType, specOf } from '../model/fieldTypes.ts'
import type { CellValue } from '../model/row.ts'
import type { ViewSort } from '../model/view.ts'
import { type CellReader, type FieldContext, isEmptyCell, numberForm } from './matchFilter.ts'

const collator = new Intl.Collator(undefined, { numeric: true })

/** What a cell is ordered by: numbers and dates before texts; null for an empty cell, which always comes last. */
type Rank = number | string | null

/** A new list in the order of the sorts, the first sort deciding first. Rows that tie on all keep their order. */
export function sortRows<Row>(
  rows: readonly Row[],
  sorts: readonly ViewSort[],
  readCell: CellReader<Row>,
  context: FieldContext = {},
): Row[] {
  const ranked = rows.map(row => ({
    row,
    ranks: sorts.map(({ fieldId }) => rankOf(readCell(row, fieldId), fieldId, context)),
  }))
  ranked.sort((a, b) => {
    for (let place = 0; place < sorts.length; place++) {
      const order = compareRanks(a.ranks[place], b.ranks[place], sorts[place].direction === 'desc')
      if (order) return order
    }
    return 0
  })
  return ranked.map(({ row }) => row)
}

/** Compares two rows by all sorts, for putting a few rows into a list that is sorted already. */
export function sortOrder<Row>(
  sorts: readonly ViewSort[],
  readCell: CellReader<Row>,
  context: FieldContext = {},
): (a: Row, b: Row) => number {
  return (a, b) => {
    for (const { fieldId, direction } of sorts) {
      const order = compareCells(a, b, fieldId, direction === 'desc', readCell, context)
      if (order) return order
    }
    return 0
  }
}

export function compareCells<Row>(
  a: Row,
  b: Row,
  fieldId: string,
  descending: boolean,
  readCell: CellReader<Row>,
  context: FieldContext = {},
): number {
  return compareRanks(
    rankOf(readCell(a, fieldId), fieldId, context),
    rankOf(readCell(b, fieldId), fieldId, context),
    descending,
  )
}

function rankOf(value: CellValue, fieldId: string, context: FieldContext): Rank {
  const uidt = context.uidtOf?.(fieldId)
  if (uidt === 'CHECKBOX') return value === true ? 1 : 0
  if (isEmptyCell(value)) return null
  const time = isDateType(uidt) ? toEpochMs(value) : null
  if (time !== null) return time
  // A number's text would order 10 before 9, whatever text the context gives.
  const isNumber = typeof value === 'number' || (uidt !== undefined && specOf(uidt).input === 'number')
  const text = isNumber ? undefined : context.textOf?.(fieldId, value)
  return text || (numberForm(value, uidt) ?? String(value))
}

function compareRanks(a: Rank, b: Rank, descending: boolean): number {
  if (a === null || b === null) return a === b ? 0 : a === null ? 1 : -1
  const order = ascending(a, b)
  return descending ? -order : order
}

function ascending(a: number | string, b: number | string): number {
  if (typeof a === 'number') return typeof b === 'number' ? a - b : -1
  return typeof b === 'number' ? 1 : collator.compare(a, b)
}
