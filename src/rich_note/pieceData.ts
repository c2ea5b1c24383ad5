/**
 * The value of a data attribute with its type: truth values, null, numerals that print back as the same text, and
 * text in JSON form become what they say; anything else stays text.
 */
export function pieceData(element: Element, name: string): unknown {
  const text = element.getAttribute(`data-${name}`)
  if (text === null) return undefined
  if (text === String(Number(text))) return Number(text)
  if (!/^(true|false|null|\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) return text
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** A data attribute as a whole number, or null without a true value. */
export function pieceNumber(element: Element, name: string): number | null {
  const value = pieceData(element, name)
  const number = value ? Number.parseInt(String(value), 10) : Number.NaN
  return Number.isNaN(number) ? null : number
}
