const LONGEST_TEXT = 300

/** A value as text for the log: the tokens in it are replaced by asterisks, and what is very long is cut. */
export function maskedText(value: unknown): string {
  try {
    return JSON.stringify(value, (name, field) => (SECRET.test(name) && field ? '***' : masked(field))) ?? ''
  } catch {
    return '[unreadable]'
  }
}

const SECRET = /token$/i

function masked(field: unknown): unknown {
  if (typeof field !== 'string') return field
  const text = field.replace(/([?&]\w*token=)[^&#\s"]*/gi, '$1***')
  return text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT)}… (${text.length} characters)` : text
}
