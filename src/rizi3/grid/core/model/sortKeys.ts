/**
 * Rows stand in the order of their sort keys. A key is a text of digits that reads as a fraction, so there is always
 * room for one more between two keys; a new row at an end takes the next whole step, which keeps keys short.
 */

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz'
const BASE = DIGITS.length
const WHOLE_LENGTH = 8
const WHOLE_LIMIT = BASE ** WHOLE_LENGTH

export const RANK_STEP = BASE ** 3
/** The key of the first row of a table: as much room before it as after it. */
export const RANK_INITIAL = wholeKey(WHOLE_LIMIT / 2)

interface Placed {
  readonly rowId: string
  readonly sortKey?: string
}

/** The order of rows everywhere: by sort key, code unit by code unit; equal keys by row id; rows without a key last. */
export function compareRows(a: Placed, b: Placed): number {
  if (a.sortKey !== b.sortKey) {
    if (a.sortKey === undefined) return 1
    if (b.sortKey === undefined) return -1
    return a.sortKey < b.sortKey ? -1 : 1
  }
  return a.rowId === b.rowId ? 0 : a.rowId < b.rowId ? -1 : 1
}

/** A key for a row behind all others; `last` is the highest key so far, null in an empty table. */
export function append(last: string | null): string | null {
  return last === null ? RANK_INITIAL : after(last)
}

/** A key strictly between two keys, either of them null for an open end. Null when none fits. */
export function between(low: string | null, high: string | null): string | null {
  if (low === null) return high === null ? RANK_INITIAL : before(high)
  if (high === null) return after(low)
  return midpoint(low, high)
}

export function after(key: string): string | null {
  const next = wholeKey(wholePart(key) + RANK_STEP)
  return next > key && next.length === WHOLE_LENGTH ? next : midpoint(key, null)
}

export function before(key: string): string | null {
  const whole = wholePart(key) - RANK_STEP
  return whole > 0 && wholeKey(whole) < key ? wholeKey(whole) : midpoint('', key)
}

/** The key of the row at `position` when all `count` rows of a table get new keys. */
export function rankAt(position: number, count: number): string {
  return wholeKey(WHOLE_LIMIT / 2 + (position - Math.floor(count / 2)) * RANK_STEP)
}

/** The shortest key about halfway between two keys; `high` null stands for the end. Null when none fits. */
export function midpoint(low: string, high: string | null): string | null {
  if (high !== null && low >= high) return null
  let key = ''
  let limit = high
  for (let place = 0; ; place++) {
    if (limit !== null && place >= limit.length) return null
    const lower = digitAt(low, place)
    const upper = limit === null ? BASE : digitAt(limit, place)
    const middle = Math.floor((lower + upper) / 2)
    if (middle > lower) {
      key += DIGITS[middle]
      break
    }
    key += DIGITS[lower]
    if (upper > lower) limit = null
  }
  // Keys of another maker may hold other characters; those are only rounded above.
  return key > low && (high === null || key < high) ? key : null
}

function wholeKey(rank: number): string {
  return rank.toString(BASE).padStart(WHOLE_LENGTH, '0')
}

function wholePart(key: string): number {
  let whole = 0
  for (let place = 0; place < WHOLE_LENGTH; place++) whole = whole * BASE + digitAt(key, place)
  return whole
}

/** The digit at a place of a key; past its end a key goes on with zeros. */
function digitAt(key: string, place: number): number {
  const character = key[place]
  if (character === undefined) return 0
  const digit = DIGITS.indexOf(character)
  if (digit >= 0) return digit
  const above = [...DIGITS].findIndex(each => each > character)
  return above < 0 ? BASE - 1 : Math.max(above - 1, 0)
}
