import type { DateFormat } from './field.ts'

const ISO_MOMENT = /^(\d{4})-(\d{2})-(\d{2})T\S+$/
const DATE =
  /^(\d{4})(?:-(\d{1,2})-(\d{1,2})|\/(\d{1,2})\/(\d{1,2})|年(\d{1,2})月(\d{1,2})日?)(?: (\d{1,2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?)?$/

/**
 * The date in a text that somebody has typed, pasted or had in a column of another type. Null for an empty text, undefined for
 * one that is no date. A day is stored as its midnight in UTC, a moment as it is in the reader's time zone.
 */
export function readDate(text: string, isMoment: boolean, format?: DateFormat): number | null | undefined {
  // An IME may write full-width digits.
  const plain = yearFirst(text.normalize('NFKC').trim(), format)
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

/** Without a format, only the order year, month, day is clear. */
function yearFirst(text: string, format: DateFormat = 'YYYY-MM-DD'): string {
  const numbers = /^(\d{1,4})[-/.](\d{1,2})[-/.](\d{1,4})$/.exec(text)?.slice(1)
  if (!numbers) return text
  const places = numbers[0].length > 2 ? ['YYYY', 'MM', 'DD'] : format.split(/[-/]/)
  return ['YYYY', 'MM', 'DD'].map(part => numbers[places.indexOf(part)]).join('-')
}
