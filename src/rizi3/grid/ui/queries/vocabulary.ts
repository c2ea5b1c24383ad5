import {
  type Direction,
  type Filter,
  type FilterCondition,
  type FilterGroup,
  fieldOptions,
  type GridField,
  isActiveCondition,
  isDateType,
  isFilterGroup,
  OPERATOR_NEEDS_VALUE,
  OPERATORS_BY_UIDT,
  specOf,
  t,
  valueToText,
} from '../../core/index.ts'
import { getPerson, toTextList } from '../cells/persons.ts'

export const EMPTY_FILTER: FilterGroup = { conjunction: 'and', conditions: [] }

const USUAL_OPERATORS = ['eq', 'neq', 'empty', 'notEmpty']

export const filterOperatorsFor = (uidt = ''): readonly string[] => OPERATORS_BY_UIDT[uidt] ?? USUAL_OPERATORS

/** A view's filter as a group, however it is stored. */
export function asGroup(filter: Filter | null | undefined): FilterGroup {
  if (!filter) return EMPTY_FILTER
  return isFilterGroup(filter) ? filter : { conjunction: 'and', conditions: [filter] }
}

/** A filter that has lost its last condition is none. */
export const withConditions = (group: FilterGroup, conditions: readonly Filter[]): FilterGroup | null =>
  conditions.length ? { ...group, conditions } : null

export function newFilterCondition({ fieldId, uidt }: GridField): FilterCondition {
  const [operator] = filterOperatorsFor(uidt)
  return { fieldId, operator, ...(OPERATOR_NEEDS_VALUE(operator) && { value: '' }) }
}

/** What an operator is called. Days come before and after each other, numbers are larger and smaller. */
export function operatorLabel(operator: string, uidt = ''): string {
  const isOrder = /^(gt|lt)e?$/.test(operator)
  return t(`memo.database.operator.${isOrder && isDateType(uidt) ? 'date.' : ''}${operator.toLowerCase()}`)
}

/** A condition in a few words. One that is still incomplete is only its field. */
export function conditionSummary(fields: readonly GridField[], condition: FilterCondition): string {
  const { fieldId, operator, value } = condition
  const field = fields.find(each => each.fieldId === fieldId)
  const name = field?.name ?? fieldId
  if (!field || !isActiveCondition(condition)) return name
  const words = [name, operatorLabel(operator, field.uidt)]
  if (OPERATOR_NEEDS_VALUE(operator)) words.push(filterValueText(value, field))
  return words.join(' ')
}

export function filterValueText(value: unknown, field: GridField): string {
  const { input } = specOf(field.uidt)
  const ids = toTextList(value)
  if (input === 'person')
    return ids.map(id => getPerson(id)?.name ?? t('memo.database.person.unknown')).join(', ')
  if (fieldOptions(field).length) {
    return ids
      .flatMap(id => fieldOptions(field).find(option => option.optionId === id)?.name ?? [])
      .join(', ')
  }
  return valueToText(value, field)
}

export function sortLabelsFor(uidt: string): Readonly<Record<Direction, string>> {
  const { sortWords = 'generic' } = specOf(uidt)
  const label = (direction: Direction) => t(`memo.database.sorting.${sortWords}.${direction}`)
  return { asc: label('asc'), desc: label('desc') }
}

/** Fields that a view can be narrowed, ordered or grouped by. */
export const fieldsWith = (fields: readonly GridField[], ability: 'filter' | 'sort' | 'group') =>
  fields.filter(field => specOf(field.uidt)[ability] !== null)
