/**
 * The number in a text that somebody has typed, pasted or had in a column of another type. Null for an empty text, undefined
 * for one that is no number.
 */
export function readNumber(text: string, isInPercent = false): number | null | undefined {
  // An IME may write full-width digits.
  const written = text.normalize('NFKC').trim()
  if (!written) return null
  // Spreadsheets copy amounts with their currency.
  const plain = written.replace(/^(-?)\p{Sc}\s*(?=\d)/u, '$1').replace(/(\d)\s*(?:\p{Sc}|円|元)$/u, '$1')
  // In many countries, 1.250 € are thousands.
  if (plain !== written && /^-?\d+\.\d{3}$/.test(plain)) return undefined
  const [, digits, sign] = /^(.+?)\s*(%?)$/s.exec(plain)!
  // Thousands. Any other comma may be a decimal one, such as that of 0,750.
  const isGrouped = /^-?[1-9]\d{0,2}([, ]\d{3})+(\.\d+)?$/.test(digits)
  const number = Number(isGrouped ? digits.replaceAll(/[, ]/g, '') : digits)
  if (!Number.isFinite(number)) return undefined
  return sign || isInPercent ? number / 100 : number
}
