import { i18n } from '../../shell/i18n.ts'

/** A date as its chip and its Markdown show it, in the user's language. Empty for a timestamp that is none. */
export function formatDateLabel(timestamp: string): string {
  const date = readTimestamp(timestamp)
  if (!date) return ''
  const isThisYear = date.getFullYear() === new Date().getFullYear()
  return new Intl.DateTimeFormat(i18n.language, {
    ...(!isThisYear && { year: 'numeric' }),
    month: 'short',
    day: 'numeric',
    weekday: 'short',
  }).format(date)
}

/** The date behind epoch milliseconds in text form; undefined when the text is none. */
export function readTimestamp(timestamp: string): Date | undefined {
  const date = new Date(timestamp.trim() ? Number(timestamp) : Number.NaN)
  return Number.isNaN(date.getTime()) ? undefined : date
}

/** A day as it is stored: 10:00 in UTC is the same day from Hawaii to New Zealand. */
export function timestampOfDay(day: Date): string {
  return String(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate(), 10))
}
