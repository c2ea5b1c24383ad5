import {
  type Cells,
  type Filter,
  type GridField,
  isFilterGroup,
  isMomentType,
  listForm,
  specOf,
  toStoredValue,
} from '../../core/index.ts'

/** What a new row holds so that a view with this filter shows it, as far as the filter names it. */
export function cellsOfFilter(filter: Filter | null | undefined, fields: readonly GridField[]): Cells {
  if (!filter) return {}
  if (isFilterGroup(filter)) {
    const cells = filter.conditions.map(each => cellsOfFilter(each, fields))
    if (filter.conjunction !== 'or') return Object.assign({}, ...cells)
    return cells.find(each => Object.keys(each).length) ?? {}
  }
  const { fieldId, operator, value } = filter
  const field = fields.find(each => each.fieldId === fieldId)
  const input = field && specOf(field.uidt).input
  if (!input || isMomentType(field.uidt)) return {}
  if (operator === 'checked') return { [fieldId]: true }
  const [first] = operator === 'eq' || operator === 'in' ? listForm(value) : []
  if (first === undefined) return {}
  return { [fieldId]: toStoredValue(field, input === 'person' ? [first] : first) }
}
