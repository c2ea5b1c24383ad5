const LONGEST_TEXT = 300
const LONGEST_LIST = 20
const DEPTH = 4

const SECRET_NAME = /token$/i
const SECRET_PARAMETER = /([?&]\w*token=)[^&#\s]*/gi

/** A value as text for the log: the tokens in it are replaced by asterisks, and what is long or deep is cut. */
export function maskedText(value: unknown): string {
  return JSON.stringify(summary(value, DEPTH)) ?? ''
}

/** A text, such as an address or an error that names one, without the tokens in its parameters. */
export function withoutTokens(text: string): string {
  return text.replace(SECRET_PARAMETER, '$1***')
}

function summary(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return shortened(withoutTokens(value))
  if (typeof value !== 'object' || value === null) return value
  if (depth === 0) return '…'
  if (Array.isArray(value)) return value.slice(0, LONGEST_LIST).map(item => summary(item, depth - 1))
  const fields = Object.entries(value).map(([name, field]) => [
    name,
    SECRET_NAME.test(name) && field ? '***' : summary(field, depth - 1),
  ])
  return Object.fromEntries(fields)
}

function shortened(text: string): string {
  return text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT)}… (${text.length} characters)` : text
}
