/** Seconds as "12:48", or "1:02:48". */
export function formatDuration(seconds: number): string {
  // Fractions are dropped, and a negative duration counts as 0.
  const whole = Math.max(0, Math.floor(seconds))
  const parts = [Math.floor(whole / 3600), Math.floor((whole % 3600) / 60), whole % 60]
  const shown = parts[0] ? parts : parts.slice(1)
  // The first part is padded unless it is an hour: 768 gives [0, 12, 48] and so 12:48, 3768 gives
  // [1, 2, 48] and so 1:02:48.
  return shown.map((part, index) => (index || !parts[0] ? String(part).padStart(2, '0') : part)).join(':')
}

/** "Dec 18, 10:02 – 10:44" in the language. */
export function formatTimeRange(
  start: number | null | undefined,
  end: number | null | undefined,
  language: string,
) {
  // A start of 0 counts as missing, too.
  if (!start) return ''
  const day = new Intl.DateTimeFormat(language, { month: 'short', day: 'numeric' })
  const time = new Intl.DateTimeFormat(language, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
  const from = `${day.format(start)}${language === 'en' ? ',' : ''} ${time.format(start)}`
  if (!end) return from
  const isSameDay = day.format(start) === day.format(end)
  return `${from} – ${isSameDay ? '' : `${day.format(end)} `}${time.format(end)}`
}
