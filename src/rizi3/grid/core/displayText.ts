import { fieldImpl, fieldRefs } from './fieldRefs.ts'
import { attachments } from './model/attachments.ts'
import { dateText, toEpochMs } from './model/dates.ts'
import type { GridField } from './model/field.ts'
import { fieldOptions, isDateType, isMultiValue, specOf } from './model/fieldTypes.ts'
import { readNumber } from './model/readNumber.ts'
import type { CellValue } from './model/row.ts'
import { t } from './runtime.ts'

/** A cell as people read it. */
export function valueToText(value: CellValue, field?: GridField, fallback = ''): string {
  if (value === undefined || value === null || value === '') return fallback
  const toText = field && fieldImpl(field.uidt)?.toText
  if (toText) return toText(value, field, fieldRefs(field.uidt))
  const spec = field && specOf(field.uidt)
  if (spec?.display === 'attachment') return joined(attachments(value).map(file => file.fileName)) || fallback
  if (Array.isArray(value)) return joined(value.map(item => valueToText(item, field)))
  if (!field) return plainText(value)
  if (spec?.display === 'selectTag') {
    return fieldOptions(field).find(option => option.optionId === value)?.name ?? fallback
  }
  if (isDateType(field.uidt)) {
    return dateText(value, field.uidt, field.colConfig?.timeFormat) ?? plainText(value)
  }
  if (spec?.display === 'percent' && typeof value === 'number' && Number.isFinite(value)) {
    return `${Math.round(value * 100)}%`
  }
  if (spec?.input === 'checkbox') {
    const checked = value === true || value === 'true'
    return t(checked ? 'memo.database.value.checked' : 'memo.database.value.unchecked')
  }
  return plainText(value)
}

/**
 * The text that orders cells whose stored value means nothing to people, such as the id of an option. Nothing for all
 * others: numbers and dates don't order like their texts.
 */
export function sortTextOf(field: GridField, value: CellValue): string | undefined {
  const { input } = specOf(field.uidt)
  return input === 'select' || input === 'person' ? valueToText(value, field) || undefined : undefined
}

/** Whether the canvas draws `toDisplayValue` in place of the stored value. */
export function hasDisplayValue(field: GridField): boolean {
  return isDateType(field.uidt) || specOf(field.uidt).codec !== undefined
}

export function toDisplayValue(field: GridField, value: CellValue): CellValue {
  return hasDisplayValue(field) ? valueToText(value, field) : value
}

/** What to store for a value that an editor hands back. */
export function toStoredValue(field: GridField, value: CellValue): CellValue {
  if (value === undefined || value === null || value === '') return null
  switch (specOf(field.uidt).input) {
    case 'number':
      return typeof value === 'string' ? (readNumber(value) ?? value) : value
    case 'date':
      return toEpochMs(value) ?? value
    case 'checkbox':
      return value === true || value === 'true'
    case 'select':
      if (isMultiValue(field)) return Array.isArray(value) ? value : [value]
      return Array.isArray(value) ? (value[0] ?? null) : value
    case 'person':
      // One person is a list, too; older cells hold the bare id.
      if (Array.isArray(value)) return value.length ? value : null
      return isMultiValue(field) ? [value] : value
    case 'text':
    case 'longText':
    case 'url':
      return typeof value === 'number' ? String(value) : value
    default:
      return value
  }
}

function joined(texts: readonly string[]): string {
  return texts.filter(Boolean).join(', ')
}

/** Cells of other types hold texts and numbers; a formula that failed holds a record with its error. */
function plainText(value: unknown): string {
  if (typeof value !== 'object') return String(value)
  const error = (value as { error?: unknown }).error
  return typeof error === 'string' ? `#${error}` : JSON.stringify(value)
}
