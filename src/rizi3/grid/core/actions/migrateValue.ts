import { valueToText } from '../displayText.ts'
import { dayOf, toEpochMs } from '../model/dates.ts'
import type { GridField } from '../model/field.ts'
import { fieldOptions, isMomentType, isMultiValue, specOf } from '../model/fieldTypes.ts'
import { readDate } from '../model/readDate.ts'
import { readNumber } from '../model/readNumber.ts'
import type { CellValue } from '../model/row.ts'

const TEXT_INPUTS: readonly unknown[] = ['text', 'longText', 'url']

/** What a cell holds after its field became another type; null where the value means nothing there. */
export function migrateValue(before: GridField, after: GridField, value: CellValue): CellValue {
  if (value === undefined || value === null || value === '') return null
  if (before.uidt === after.uidt) return value
  const from = specOf(before.uidt).input
  const to = specOf(after.uidt).input
  if (from === 'attachment') return null
  if (TEXT_INPUTS.includes(to)) return valueToText(value, before) || null
  if (from === 'select' && to === 'select') {
    const options = optionsIn(value, before, after)
    return isMultiValue(after) ? (options.length ? options : null) : (options[0] ?? null)
  }
  if (from && from === to) return after.uidt === 'DATE' ? toEpochMs(dayOf(value, before.uidt)) : value
  if (from !== 'text') return null
  if (to === 'number') return readNumber(String(value)) ?? null
  if (to !== 'date') return null
  return readDate(String(value), isMomentType(after.uidt), after.colConfig?.dateFormat) ?? null
}

/** The same options in the other field, known by their ids, or by their names where the ids are others. */
function optionsIn(value: CellValue, before: GridField, after: GridField): string[] {
  const known = fieldOptions(after)
  return [value].flat().flatMap(optionId => {
    const name = fieldOptions(before).find(option => option.optionId === optionId)?.name
    const option =
      known.find(each => each.optionId === optionId) ?? known.find(each => name && each.name === name)
    return option?.optionId ?? []
  })
}
