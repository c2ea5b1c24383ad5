import type { Node } from '@tiptap/pm/model'

/** Stands for a mention or another inline node. */
export const LEAF = '\uFFFC'

export interface Letter {
  sign: string
  /** The letter or inline node itself, with its marks. */
  node: Node
  /** Whoever made a copy of the line may have lacked it. */
  isLate: boolean
  /** They surely lacked it: an equal letter there is another one. */
  isMissing: boolean
  /** Whoever deleted the line without a copy can't have seen it. */
  isUnseen: boolean
  /** This user had deleted it before. */
  isDeleted: boolean
  /** Its Yjs clock: of the late ones, those typed last have the greatest. */
  clock: number
}

/** Longer texts are compared at their ends only. */
const MAX_PAIRS = 2 ** 24

/**
 * Finds the letters of a line in the text of its copy, in which others may have written: for each its index, or -1. This is
 * the longest common subsequence. Where letters are alike, those that aren't late come first.
 */
export function findLetters(text: string, letters: readonly Letter[]): number[] {
  const places = letters.map(() => -1)
  const isSame = (at: number, index: number) => {
    const { sign, isLate, isDeleted } = letters[at]
    return sign === text[index] && !isLate && !isDeleted
  }
  let start = 0
  while (start < Math.min(letters.length, text.length) && isSame(start, start)) places[start] = start++
  let end = letters.length
  let textEnd = text.length
  while (Math.min(end, textEnd) > start && isSame(end - 1, textEnd - 1)) places[--end] = --textEnd

  const width = textEnd - start + 1
  const height = end - start + 1
  if (width * height > MAX_PAIRS) return places
  /** How much of the rest of both can be found, for each pair of letters. */
  const found = new Float64Array(width * height)
  for (let row = height - 2; row >= 0; row--) {
    const { sign, isLate, isMissing, isDeleted } = letters[start + row]
    const weight = 1 - (isDeleted ? 2 : isLate ? 1 : 0) / 2 ** 20
    for (let column = width - 2; column >= 0; column--) {
      const at = row * width + column
      const both = !isMissing && sign === text[start + column] ? weight + found[at + width + 1] : 0
      found[at] = Math.max(both, found[at + 1], found[at + width])
    }
  }
  for (let row = 0, column = 0; row < height - 1 && column < width - 1; ) {
    const at = row * width + column
    if (found[at] === found[at + width]) row++
    else if (found[at] === found[at + 1]) column++
    else places[start + row++] = start + column++
  }
  findMissing(text, letters, places)
  return places
}

/** Somebody else may have brought what the copy was made without. Then all of it stands there, between the same letters. */
function findMissing(text: string, letters: readonly Letter[], places: number[]) {
  let from = 0
  for (let at = 0; at < letters.length; at++) {
    if (letters[at].isMissing) {
      const next = letters.findIndex(({ isMissing }, index) => index > at && !isMissing)
      const end = next < 0 ? letters.length : next
      const signs = letters.slice(at, end).map(({ sign }) => sign)
      const until = places.slice(end).find(place => place >= 0)
      const found = text.slice(from, until).indexOf(signs.join(''))
      if (found >= 0) for (const index of signs.keys()) places[at + index] = from + found + index
      at = end - 1
    }
    from = Math.max(from, places[at] + 1)
  }
}
