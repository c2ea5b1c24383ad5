/** A format's value as the editor has it. Null takes the format away. */
type FormatValue = string | number | boolean | null | { [name: string]: unknown }

const NUMBERS = new Set(['header', 'indent'])
const FLAGS = new Set(['bold', 'italic', 'underline', 'strike', 'blockquote'])
const RECORDS = new Set(['table-col', 'table-cell-line'])

/** The value as text, as attribute pools hold it; the empty text takes a format away. */
export function toPoolText(value: unknown): string {
  if (value === null || value === undefined || value === false) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** The value that a pool's text stands for in the format of this name. */
export function fromPoolText(name: string, text: string): FormatValue {
  if (!text) return null
  if (FLAGS.has(name)) return true
  if (NUMBERS.has(name)) return Number(text) || null
  if (!RECORDS.has(name)) return text
  const record = parsedJson(text)
  return record && typeof record === 'object' ? (record as FormatValue) : null
}

export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
