import { isApple } from '../../../ui/isApple.ts'
import {
  type CellValue,
  type GridField,
  isMomentType,
  readDate,
  readNumber,
  specOf,
  valueToText,
} from '../../core/index.ts'

/** The kinds of cells whose value is typed. */
const TYPED = new Set(['text', 'longText', 'number', 'url'])

/** Whether a cell opens as a text. */
export const isTyped = (field: GridField) => TYPED.has(specOf(field.uidt).input ?? '')

/** Whether letters on a selected cell begin a text. A date opens as a calendar, but may be typed as well. */
export const takesText = (field: GridField) => isTyped(field) || specOf(field.uidt).input === 'date'

/** The phone's keyboard for a value. On iPhones, the one with digits has no minus sign. */
export const inputModeOf = (field: GridField) =>
  specOf(field.uidt).input === 'number' && !isApple() ? 'decimal' : 'text'

/** The text with which a cell's editor begins. */
export function typedText(value: CellValue, field: GridField): string {
  const { input, display } = specOf(field.uidt)
  if (input !== 'number') return valueToText(value, field)
  if (display !== 'percent' || typeof value !== 'number') return String(value ?? '')
  return `${Number((value * 100).toFixed(10))}%`
}

/** What to store for a typed or pasted text; undefined when the field can't hold it. */
export function parseTyped(text: string, field: GridField): CellValue | undefined {
  const { input, display } = specOf(field.uidt)
  if (input === 'number') return readNumber(text, display === 'percent')
  if (input === 'date') return readDate(text, isMomentType(field.uidt))
  return text || null
}
