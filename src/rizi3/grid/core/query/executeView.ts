import type { ViewQuery } from '../model/view.ts'
import { type CellReader, type FieldContext, filterTest } from './matchFilter.ts'
import { sortRows } from './sortRows.ts'

/** The rows that a view shows, in its order. Groups are drawn over them and don't change them. */
export function executeView<Row>(
  rows: readonly Row[],
  query: ViewQuery,
  readCell: CellReader<Row>,
  context: FieldContext = {},
): readonly Row[] {
  const test = filterTest(query.filter, readCell, context)
  const matching = test ? rows.filter(test) : rows
  return query.sorts?.length ? sortRows(matching, query.sorts, readCell, context) : matching
}
