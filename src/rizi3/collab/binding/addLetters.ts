import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

/** Stands for a mention or another inline node. */
export const LEAF = '\uFFFC'

export interface Letter {
  sign: string
  /** The copy was made without it. */
  isLate: boolean
  /** Somebody deleted it since the copy was made. */
  isDeleted?: boolean
}

/** Brings the letters of a deleted block into its copy that lack there. `start` is where the copy's content begins. */
export function addLetters(tr: Transaction, start: number, { content }: Node, letters: readonly Letter[]) {
  const text = content.textBetween(0, content.size, '', LEAF)
  const known = letters
    .filter(({ isLate }) => !isLate)
    .map(({ sign }) => sign)
    .join('')
  const edits: { at: number; sign: string }[] = []
  let before = 0
  for (const { sign, isLate, isDeleted } of letters) {
    if (isLate && sign !== LEAF) edits.push({ at: placeBehind(before), sign })
    else if (!isLate && isDeleted && text === known) edits.push({ at: before, sign: '' })
    if (!isLate) before++
  }
  for (const { at, sign } of edits.reverse()) {
    if (sign) tr.insertText(sign, start + at)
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
