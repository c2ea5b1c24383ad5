import {
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  isMultiValue,
  specOf,
  t,
} from '../../core/index.ts'
import { parseTyped } from '../canvas/typedValue.ts'
import { nextOptionColor } from '../cells/optionColors.ts'

/** A value to store, or undefined when the field can't hold the text. */
export type Parsed = { value: CellValue } | undefined

const TRUE_WORDS = ['true', 'yes', 'y', '1', '✓', '✔', '☑', 'checked', '是', '已勾选', 'はい']
const FALSE_WORDS = ['false', 'no', 'n', '0', '☐', 'unchecked', '否', '未勾选', 'いいえ']

/** Finds options by name for one paste, and makes those that are missing. */
export function createOptionMinter(newId: () => string) {
  const minted = new Map<string, GridOption[]>()
  return {
    resolve(field: GridField, name: string, look?: Pick<GridOption, 'color' | 'fontColor'>): string {
      const own = minted.get(field.fieldId) ?? []
      const options = [...fieldOptions(field), ...own]
      const known = options.findLast(option => option.name.trim() === name)
      if (known) return known.optionId
      const { color = nextOptionColor(options.length), fontColor } = look ?? {}
      const option = { optionId: newId(), name, color, ...(fontColor && { fontColor }) }
      minted.set(field.fieldId, [...own, option])
      return option.optionId
    },
    collected: () => [...minted].map(([fieldId, options]) => ({ fieldId, options })),
  }
}

export type OptionMinter = ReturnType<typeof createOptionMinter>

/** What a field stores for a text from elsewhere. */
export function parsePastedValue(field: GridField, text: string, minter: OptionMinter): Parsed {
  const trimmed = text.trim()
  if (!trimmed) return { value: null }
  switch (specOf(field.uidt).input) {
    case 'text':
    case 'longText':
    case 'url':
      return { value: text }
    case 'number':
    case 'date': {
      const value = parseTyped(trimmed, field)
      return value === undefined ? undefined : { value }
    }
    case 'checkbox':
      return parseCheckbox(trimmed.toLowerCase())
    case 'select':
      return parsePastedOptions(field, trimmed, minter)
    default:
      return undefined
  }
}

function parseCheckbox(word: string): Parsed {
  if ([...TRUE_WORDS, t('memo.database.value.checked').toLowerCase()].includes(word)) return { value: true }
  if ([...FALSE_WORDS, t('memo.database.value.unchecked').toLowerCase()].includes(word))
    return { value: false }
  return undefined
}

function parsePastedOptions(field: GridField, text: string, minter: OptionMinter): Parsed {
  const isMultiple = isMultiValue(field)
  const isName = fieldOptions(field).some(option => option.name.trim() === text)
  if (isName || !isMultiple) {
    const id = minter.resolve(field, text)
    return { value: isMultiple ? [id] : id }
  }
  const names = text.split(/[,、]/).flatMap(part => part.trim() || [])
  const ids = new Set(names.map(name => minter.resolve(field, name)))
  return { value: ids.size ? [...ids] : null }
}
