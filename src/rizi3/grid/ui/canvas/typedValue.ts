import { type CellValue, type GridField, specOf, valueToText } from '../../core/index.ts'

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
  if (input !== 'number') return text || null
  // An IME may write full-width digits.
  const plain = text.normalize('NFKC').replace(/\s/g, '')
  // Elsewhere a comma may be a decimal one.
  const digits = /^-?\d{1,3}(,\d{3})+(\.\d+)?%?$/.test(plain) ? plain.replaceAll(',', '') : plain
  if (!digits) return null
  const hasSign = digits.endsWith('%')
  const number = Number(hasSign ? digits.slice(0, -1) : digits)
  if (!Number.isFinite(number)) return undefined
  return hasSign || display === 'percent' ? number / 100 : number
}
