import { type CellValue, type GridField, readNumber, specOf, valueToText } from '../../core/index.ts'

/** The kinds of cells whose value is typed. */
const TYPED = new Set(['text', 'longText', 'number', 'url'])

export const isTyped = (field: GridField) => TYPED.has(specOf(field.uidt).input ?? '')

/** The text with which a cell's editor begins. */
export function typedText(value: CellValue, field: GridField): string {
  const { input, display } = specOf(field.uidt)
  if (input !== 'number') return valueToText(value, field)
  if (display !== 'percent' || typeof value !== 'number') return String(value ?? '')
  return `${Number((value * 100).toFixed(10))}%`
}

/** What to store for a typed text; undefined when the field can't hold it. */
export function parseTyped(text: string, field: GridField): CellValue | undefined {
  const { input, display } = specOf(field.uidt)
  return input === 'number' ? readNumber(text, display === 'percent') : text || null
}
