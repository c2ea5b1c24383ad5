import { Fragment, type Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

/** Stands for a mention or another inline node. */
export const LEAF = '\uFFFC'

export interface Letter {
  sign: string
  /** The letter or inline node itself, with its marks. */
  node?: Node | null
  /** The copy was made without it. */
  isLate: boolean
  /** Somebody deleted it since the copy was made. */
  isDeleted?: boolean
}

/** Brings the letters of a deleted block into its copy that lack there. `start` is where the copy's content begins. */
export function addLetters(
  tr: Transaction,
  start: number,
  { content, type }: Node,
  letters: readonly Letter[],
) {
  const text = content.textBetween(0, content.size, '', LEAF)
  const known = knownText(letters)
  const edits: { at: number; node?: Node }[] = []
  let before = 0
  for (const { node, isLate, isDeleted } of letters) {
    if (isLate && node && type.contentMatch.matchType(node.type))
      edits.push({ at: placeBehind(before), node })
    else if (!isLate && isDeleted && text === known) edits.push({ at: before })
    if (!isLate) before++
  }
  for (const { at, node } of edits.reverse()) {
    if (node) tr.insert(start + at, node.mark(type.allowedMarks(node.marks)))
    else tr.delete(start + at, start + at + 1)
  }

  /** Where the text has changed since, what stands behind tells the place. */
  function placeBehind(length: number): number {
    const rest = known.slice(length)
    // What others wrote right here came before, or was put here from an earlier copy.
    if (text.startsWith(known.slice(0, length)))
      return text.endsWith(rest) ? Math.max(length, text.length - rest.length) : length
    let behind = 0
    while (
      behind < Math.min(text.length, known.length - length) &&
      text.at(-1 - behind) === known.at(-1 - behind)
    )
      behind++
    return text.length - behind
  }
}

/**
 * Brings back the late letters of a block that has no copy. `place` is where it stood: they go into its text where that was
 * joined to the line before, and else make a line of their own, which `createLine` gives. Returns where that line ends, and
 * which of the letters stand there now.
 */
export function addLine(
  tr: Transaction,
  place: number,
  letters: readonly Letter[],
  createLine: (content: Fragment) => Node,
): { end: number; present: readonly Letter[] } {
  const known = knownText(letters)
  let end = place - 1
  let line = tr.doc.resolve(place).nodeBefore
  for (; line && !line.isTextblock; end--) line = line.lastChild
  const joined = line ? lengthOfJoined(line, known, letters) : 0
  if (joined) {
    const { size } = tr.doc.content
    addLetters(tr, end - joined, line!.cut(line!.content.size - joined), letters)
    return { end: end + tr.doc.content.size - size, present: letters }
  }
  const late = letters.filter(({ node, isLate }) => isLate && node)
  tr.insert(place, createLine(Fragment.from(late.map(({ node }) => node!))))
  return { end: place + 1 + late.length, present: late }
}

/** How much at a line's end is the text of a line that was joined to it, or 0. Whoever joined them may have lacked some letters. */
function lengthOfJoined({ content }: Node, known: string, letters: readonly Letter[]): number {
  const text = content.textBetween(0, content.size, '', LEAF)
  if (text.endsWith(known)) return known.length
  let length = 0
  for (const { sign } of [...letters].reverse()) if (text.at(-1 - length) === sign) length++
  return length * 2 > known.length ? length : 0
}

function knownText(letters: readonly Letter[]): string {
  return letters
    .filter(({ isLate }) => !isLate)
    .map(({ sign }) => sign)
    .join('')
}
