import {
  type CellValue,
  type GridField,
  isMomentType,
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

const ISO_MOMENT = /^(\d{4})-(\d{2})-(\d{2})T\S+$/
const DATE =
  /^(\d{4})(?:-(\d{1,2})-(\d{1,2})|\/(\d{1,2})\/(\d{1,2})|年(\d{1,2})月(\d{1,2})日?)(?: (\d{1,2}):(\d{2})(?::(\d{2}))?)?$/

/** A day is stored as its midnight in UTC, a moment as it is in the reader's time zone. */
function readDate(text: string, isMoment: boolean): number | null | undefined {
  // An IME may write full-width digits.
  const plain = text.normalize('NFKC').trim()
  if (!plain) return null
  const iso = ISO_MOMENT.exec(plain)
  if (iso) {
    const moment = Date.parse(plain)
    if (Number.isNaN(moment)) return undefined
    const [year, month, day] = iso.slice(1).map(Number)
    return isMoment ? moment : Date.UTC(year, month - 1, day)
  }
  const parts = DATE.exec(plain)
  if (!parts) return undefined
  const [year, month, day, hour = 0, minute = 0, second = 0] = parts
    .slice(1)
    .filter(part => part !== undefined)
    .map(Number)
  const date = new Date(Date.UTC(year, month - 1, day))
  const exists = date.getUTCMonth() === month - 1 && date.getUTCDate() === day
  if (!exists || hour > 23 || minute > 59 || second > 59) return undefined
  return isMoment ? new Date(year, month - 1, day, hour, minute, second).getTime() : date.getTime()
}
