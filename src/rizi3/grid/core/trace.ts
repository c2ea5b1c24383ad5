/** Long enough for an id with its context, short enough for a console line. */
const TEXT_LIMIT = 200
const KEPT_LINES = 2000

let lines: string[] = []

/** Notes a decision of the grid, so that a report from the field can be understood afterwards. */
export function gridTrace(event: string, fields: Readonly<Record<string, unknown>> = {}): void {
  const details = Object.entries(fields).map(([key, value]) => `${key}=${formatTraceValue(value)}`)
  lines.push([new Date().toISOString(), event, ...details].join(' '))
  // Dropped in blocks: shifting one line at a time would cost more than the trace itself.
  if (lines.length > KEPT_LINES * 2) lines = lines.slice(-KEPT_LINES)
}

export function dumpGridTrace(): string[] {
  return lines.slice(-KEPT_LINES)
}

export function clearGridTrace(): void {
  lines = []
}

export function formatTraceValue(value: unknown, depth = 0): string {
  if (value === undefined) return '-'
  if (typeof value === 'string') return value.length > TEXT_LIMIT ? `${value.slice(0, TEXT_LIMIT)}…` : value
  if (typeof value !== 'object' || value === null) return String(value)
  if (value instanceof Error) return `${value.name}: ${value.message}`
  if (Array.isArray(value)) {
    if (depth > 0) return `[${value.length}项]`
    const items = value.slice(0, 6).map(item => formatTraceValue(item, depth + 1))
    return `[${items.join(',')}${value.length > 6 ? ',…' : ''}]`
  }
  const entries = Object.entries(value)
  if (depth > 0) return `{${entries.length}键}`
  return `{${entries.map(([key, item]) => `${key}=${formatTraceValue(item, depth + 1)}`).join(' ')}}`
}
