import { isMomentType } from './fieldTypes.ts'

const DATE_TEXT =
  /^(\d{4})-(\d{2})-(\d{2})(?:[T ](\d{2}):(\d{2})(?::(\d{2}))?(\.\d+)?)?(Z|[+-]\d{2}:?\d{2})?$/

/** A date value as epoch milliseconds: a number as it is, a text in ISO form. A text without a zone is UTC. */
export function toEpochMs(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  const match = typeof value === 'string' ? DATE_TEXT.exec(value) : null
  if (!match) return null
  const [, year, month, day, hour = '00', minute = '00', second = '00', fraction = '', zone] = match
  if (zone) {
    // Safari reads only the full ISO form.
    const offset = zone.replace(/^(.\d{2})(\d{2})$/, '$1:$2')
    const parsed = Date.parse(
      `${year}-${month}-${day}T${hour}:${minute}:${second}${fraction.slice(0, 4)}${offset}`,
    )
    return Number.isFinite(parsed) ? parsed : null
  }
  const date = new Date(0)
  date.setUTCFullYear(Number(year), Number(month) - 1, Number(day))
  return date.setUTCHours(Number(hour), Number(minute), Number(second))
}

/**
 * The day that a value names, as a text that orders like the days and that `toEpochMs` reads back. A moment counts for
 * the day that the reader's own clock shows, everything else is a day as it was picked.
 */
export function dayOf(value: unknown, uidt?: string): string | null {
  const date = dateIn(value, isMomentType(uidt))
  return date && `${pad(date.getUTCFullYear(), 4)}-${pad(date.getUTCMonth() + 1)}-${pad(date.getUTCDate())}`
}

/** A date cell as people read it: the day, for a moment also the time. Null when the value is no date. */
export function dateText(value: unknown, uidt: string, timeFormat?: '12h' | '24h'): string | null {
  const day = dayOf(value, uidt)
  const date = dateIn(value, true)
  if (!day || !date || !isMomentType(uidt)) return day
  const hours = date.getUTCHours()
  const minutes = pad(date.getUTCMinutes())
  if (timeFormat !== '12h') return `${day} ${pad(hours)}:${minutes}`
  return `${day} ${pad(hours % 12 || 12)}:${minutes} ${hours < 12 ? 'AM' : 'PM'}`
}

/** A date whose UTC members are those of the wanted zone. */
function dateIn(value: unknown, local: boolean): Date | null {
  const epoch = toEpochMs(value)
  if (epoch === null) return null
  const offset = local ? new Date(epoch).getTimezoneOffset() * 60_000 : 0
  const date = new Date(epoch - offset)
  return Number.isNaN(date.getTime()) ? null : date
}

function pad(number: number, length = 2): string {
  return String(number).padStart(length, '0')
}
