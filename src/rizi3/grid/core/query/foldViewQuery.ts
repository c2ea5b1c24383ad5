import { dayOf } from '../model/dates.ts'
import type { GridField } from '../model/field.ts'
import { isDateType, OPERATOR_NEEDS_VALUE, specOf } from '../model/fieldTypes.ts'
import type { Filter, FilterCondition, ViewQuery } from '../model/view.ts'
import { isFilterGroup } from './filterForms.ts'
import { isEmptyCell, listForm } from './matchFilter.ts'

/** What a query asked for and its fields can't do. */
export interface FoldReport {
  dropped: {
    reason:
      | 'fieldMissing'
      | 'operatorUnsupported'
      | 'operatorFolded'
      | 'dateValueUnparseable'
      | 'sortUnsupported'
      | 'sortFieldMissing'
      | 'groupUnsupported'
      | 'groupFieldMissing'
    detail: string
  }[]
}

/** A choice that became a list of choices keeps its filter. */
const FOLDED_OPERATORS: Readonly<Record<string, string>> = { eq: 'in', neq: 'notIn' }

/** The query reduced to what the table's fields support now, after fields were deleted or changed their type. */
export function foldViewQuery(
  query: ViewQuery | null | undefined,
  fields: readonly GridField[],
): { config: ViewQuery; report: FoldReport } {
  const report: FoldReport = { dropped: [] }
  if (!query) return { config: {}, report }
  const fieldsById = new Map(fields.map(field => [field.fieldId, field]))

  function keep<Entry extends { fieldId: string }>(
    entries: readonly Entry[] | undefined,
    ability: 'sort' | 'group',
  ): Entry[] {
    return (entries ?? []).filter(({ fieldId }) => {
      const uidt = fieldsById.get(fieldId)?.uidt
      if (uidt !== undefined && specOf(uidt)[ability]) return true
      report.dropped.push(
        uidt === undefined
          ? { reason: `${ability}FieldMissing`, detail: fieldId }
          : { reason: `${ability}Unsupported`, detail: uidt },
      )
      return false
    })
  }

  const filter = query.filter && foldFilter(query.filter, fieldsById, report)
  const sorts = keep(query.sorts, 'sort')
  const groups = keep(query.groups, 'group')
  return {
    config: { ...(filter && { filter }), ...(sorts.length && { sorts }), ...(groups.length && { groups }) },
    report,
  }
}

function foldFilter(
  filter: Filter,
  fieldsById: ReadonlyMap<string, GridField>,
  report: FoldReport,
): Filter | null {
  if (!isFilterGroup(filter)) return foldCondition(filter, fieldsById, report)
  const conditions = filter.conditions.flatMap(condition => foldFilter(condition, fieldsById, report) ?? [])
  return conditions.length ? { ...filter, conditions } : null
}

export function foldCondition(
  condition: FilterCondition,
  fieldsById: ReadonlyMap<string, GridField>,
  report: FoldReport,
): FilterCondition | null {
  const { fieldId } = condition
  let { operator, value } = condition
  const drop = (reason: FoldReport['dropped'][number]['reason'], detail: string) => {
    report.dropped.push({ reason, detail })
    return null
  }
  const uidt = fieldsById.get(fieldId)?.uidt
  if (uidt === undefined) return drop('fieldMissing', fieldId)
  const operators = specOf(uidt).filter?.operators ?? []
  if (!operators.includes(operator)) {
    const folded = FOLDED_OPERATORS[operator]
    if (!operators.includes(folded)) return drop('operatorUnsupported', `${uidt}:${operator}`)
    drop('operatorFolded', `${uidt}:${operator}→${folded}`)
    operator = folded
    value = listForm(value)
  }
  if (!OPERATOR_NEEDS_VALUE(operator)) return { fieldId, operator }
  // Options that a column had before it held texts or numbers: nothing equals their ids, and all rows would be hidden.
  const isChoice = operator in FOLDED_OPERATORS && Array.isArray(value) && value.length > 0
  if (isChoice && specOf(uidt).input !== 'select') return drop('operatorUnsupported', `${uidt}:${operator}`)
  // A condition that still waits for its day stays: it hides nothing, and somebody is filling it in.
  if (isDateType(uidt) && !isEmptyCell(value)) {
    const day = dayOf(value)
    if (!day) return drop('dateValueUnparseable', String(value))
    value = day
  }
  return { ...condition, operator, ...(value !== undefined && { value }) }
}
