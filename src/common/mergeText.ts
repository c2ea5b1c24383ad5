import { cutsLetter } from './cutsLetter.ts'

/** One deletion and one insertion that make one text of another. */
interface TextChange {
  from: number
  /** How much is deleted there, in UTF-16 code units. */
  length: number
  inserted: string
}

/** The smallest change between two texts. It never cuts a surrogate pair. */
export function textChange(before: string, after: string): TextChange | null {
  if (before === after) return null
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from++
  if (cutsLetter(before, from) || cutsLetter(after, from)) from--
  let end = 0
  while (end < shorter - from && before.at(-1 - end) === after.at(-1 - end)) end++
  if (cutsLetter(before, before.length - end) || cutsLetter(after, after.length - end)) end--
  return { from, length: before.length - from - end, inserted: after.slice(from, after.length - end) }
}

/** What two people made of one text. Where both changed the same place, what both wrote stays. */
export function mergeText(before: string, mine: string, theirs: string): string {
  const own = textChange(before, mine)
  const other = textChange(before, theirs)
  if (!own || !other) return own ? mine : theirs
  const [first, second] = own.from < other.from ? [own, other] : [other, own]
  const firstEnd = first.from + first.length
  const secondEnd = second.from + second.length
  const between = firstEnd <= second.from ? before.slice(firstEnd, second.from) : ''
  const end = Math.max(firstEnd, secondEnd)
  return before.slice(0, first.from) + first.inserted + between + second.inserted + before.slice(end)
}

/**
 * The same for a short text, such as a caption: words stay whole. "Crashes" and "Crash at start" make "Crashes at start", and
 * where both changed the same words, both versions of them stay.
 */
export function mergeWords(before: string, mine: string, theirs: string): string {
  const own = textChange(before, mine)
  const other = textChange(before, theirs)
  if (!own || !other || mine === theirs) return own ? mine : theirs
  const [ownEnd, otherEnd] = [own.from + own.length, other.from + other.length]
  if (before && (ownEnd <= other.from || otherEnd <= own.from)) {
    const joinsWords = (first: TextChange, second: TextChange) =>
      own.from === other.from && /\w$/.test(first.inserted) && /^\w/.test(second.inserted)
    if (!joinsWords(other, own)) return mergeText(before, mine, theirs)
    if (!joinsWords(own, other)) return mergeText(before, theirs, mine)
  }
  // Whole words: they may have a few letters in common.
  let from = Math.min(own.from, other.from)
  let end = Math.max(ownEnd, otherEnd)
  while ([before, mine, theirs].some(text => /^\w\w/.test(text.slice(from - 1)))) from--
  while (/^\w\w/.test(before.slice(end - 1))) end++
  const written = [theirs, mine].map(text => text.slice(from, text.length - (before.length - end)))
  const both = written
    .filter(text => text.trim())
    .join(' ')
    .replace(/ +/g, ' ')
  return before.slice(0, from) + both + before.slice(end)
}

/** Where a place in a text is after somebody else's change. */
export function movedOffset(offset: number, before: string, after: string): number {
  const change = textChange(before, after)
  if (!change || offset <= change.from) return offset
  const end = change.from + change.length
  return change.from + change.inserted.length + Math.max(0, offset - end)
}
