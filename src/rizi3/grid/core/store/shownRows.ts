import type { GridField } from '../model/field.ts'
import type { CellValue, GridRecord } from '../model/row.ts'
import type { ViewQuery } from '../model/view.ts'
import { executeView } from '../query/executeView.ts'
import { cellOfRecord, type FieldContext, filterTest } from '../query/matchFilter.ts'
import { sortOrder } from '../query/sortRows.ts'
import { findRow } from './rowList.ts'

/** The text that orders cells whose stored value means nothing to people, see `sortTextOf`. */
export type TextOf = (field: GridField, value: CellValue) => string | undefined

/** Beyond this many changed rows it is cheaper to filter and sort them all. */
const FEW = 64

/**
 * Keeps the rows of one view. A few changed rows are moved to their places; the others aren't even looked at, so that an
 * edit costs the same in a large table.
 */
export function createShownRows(textOf?: TextOf) {
  let last: { all: readonly GridRecord[]; fields: readonly GridField[]; query: ViewQuery } | null = null
  let shown: readonly GridRecord[] = []

  return (
    all: readonly GridRecord[],
    fields: readonly GridField[],
    query: ViewQuery | null,
  ): readonly GridRecord[] => {
    if (!query || !(query.filter || query.sorts?.length)) {
      last = null
      return all
    }
    const context = fieldContext(fields, textOf)
    const changes = last?.fields === fields && last.query === query ? changedRows(last.all, all) : null
    shown =
      (changes && moveRows(shown, changes, [last!.all, all], query, context)) ??
      executeView(all, query, cellOfRecord, context)
    last = { all, fields, query }
    return shown
  }
}

/** A row that differs between two lists, as it was and as it is, with its places there. */
interface ChangedRow {
  before?: { record: GridRecord; place: number }
  after?: { record: GridRecord; place: number }
}

/** What differs between two lists of rows; null when that is too much to be handled row by row. */
function changedRows(before: readonly GridRecord[], after: readonly GridRecord[]): ChangedRow[] | null {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++

  const changes = new Map<string, ChangedRow>()
  const keepsPlaces = before.length === after.length
  for (const [side, records] of [['before', before] as const, ['after', after] as const]) {
    for (let place = start; place < records.length - end; place++) {
      if (keepsPlaces && before[place] === after[place]) continue
      const record = records[place]
      changes.set(record.rowId, { ...changes.get(record.rowId), [side]: { record, place } })
      if (changes.size > FEW) return null
    }
  }
  return [...changes.values()]
}

/** Null when the list isn't in the order that it should have: texts that order it, such as names, came later. */
function moveRows(
  shown: readonly GridRecord[],
  changes: readonly ChangedRow[],
  [allBefore, allAfter]: readonly [readonly GridRecord[], readonly GridRecord[]],
  query: ViewQuery,
  context: FieldContext,
): readonly GridRecord[] | null {
  const passes = filterTest(query.filter, cellOfRecord, context) ?? (() => true)
  const bySorts = sortOrder(query.sorts ?? [], cellOfRecord, context)
  const orderIn = (all: readonly GridRecord[]) => (a: GridRecord, b: GridRecord) =>
    bySorts(a, b) || findRow(all, a.rowId) - findRow(all, b.rowId)

  const rows: (GridRecord | null)[] = [...shown]
  const arrivals: GridRecord[] = []
  for (const { before, after } of changes) {
    const isShown = after !== undefined && passes(after.record)
    const oldPlace = before && passes(before.record) ? placeFor(before.record, shown, orderIn(allBefore)) : -1
    if (oldPlace >= 0 && shown[oldPlace] !== before!.record) return null
    const keepsPlace = before?.place === after?.place && bySorts(before!.record, after!.record) === 0
    if (isShown && keepsPlace && oldPlace >= 0) {
      rows[oldPlace] = after.record
    } else {
      if (oldPlace >= 0) rows[oldPlace] = null
      if (isShown) arrivals.push(after.record)
    }
  }
  const result = rows.filter(record => record !== null)
  for (const record of arrivals) result.splice(placeFor(record, result, orderIn(allAfter)), 0, record)
  return result
}

/** Where a record stands or belongs in a sorted list. */
function placeFor(
  record: GridRecord,
  records: readonly GridRecord[],
  order: (a: GridRecord, b: GridRecord) => number,
): number {
  let [low, high] = [0, records.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (order(records[middle], record) < 0) low = middle + 1
    else high = middle
  }
  return low
}

function fieldContext(fields: readonly GridField[], textOf?: TextOf): FieldContext {
  const byId = new Map(fields.map(field => [field.fieldId, field]))
  return {
    uidtOf: fieldId => byId.get(fieldId)?.uidt,
    textOf:
      textOf && ((fieldId, value) => (byId.has(fieldId) ? textOf(byId.get(fieldId)!, value) : undefined)),
  }
}
