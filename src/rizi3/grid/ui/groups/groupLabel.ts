import { fieldOptions, type GridField, specOf, t, valueToText } from '../../core/index.ts'
import { getPerson } from '../cells/persons.ts'
import type { RowGroup } from './groupRows.ts'

/** What the rows of a group have in common, as people read it. */
export function groupLabel(field: GridField, { key, records }: RowGroup): string {
  if (!key) return t('memo.database.value.empty')
  const { input } = specOf(field.uidt)
  if (input === 'select') return fieldOptions(field).find(each => each.optionId === key)?.name ?? ''
  if (input === 'person') return getPerson(key)?.name ?? key
  if (input === 'date') return key
  return valueToText(records[0]?.[field.fieldId] ?? false, field)
}
