/**
 * The number in a text that somebody has typed, pasted or had in a column of another type. Null for an empty text, undefined
 * for one that is no number.
 */
export function readNumber(text: string, isInPercent = false): number | null | undefined {
  // An IME may write full-width digits.
  const plain = text.normalize('NFKC').trim()
  if (!plain) return null
  const [, digits, sign] = /^(.+?)\s*(%?)$/s.exec(plain)!
  // Thousands. Any other comma may be a decimal one.
  const isGrouped = /^-?\d{1,3}([, ]\d{3})+(\.\d+)?$/.test(digits)
  const number = Number(isGrouped ? digits.replaceAll(/[, ]/g, '') : digits)
  if (!Number.isFinite(number)) return undefined
  return sign || isInPercent ? number / 100 : number
}
