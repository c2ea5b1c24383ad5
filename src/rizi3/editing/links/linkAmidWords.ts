import type { Range } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { rangesOnce } from '../yjs/repairDocument.ts'
import { linkTarget } from './openLink.ts'

/** Letters and punctuation of Chinese and Japanese, which have no blanks between their words. */
const SCRIPT = /[“”\u3001-\u30ff\u3400-\u9fff\uff01-\uff65]/
/** Its path may hold such letters, but none of their punctuation. */
const ADDRESS = /https?:\/\/[\w.:-]*\w([/?#][^，。、；：！？（）「」『』【】《》“”]*)?/gi

/**
 * Links URLs typed within Chinese or Japanese text, once a space or Enter ends it. Tiptap's autolink splits words at
 * spaces only: it finds no URL there, or links the rest of the sentence with it.
 */
export function linkAmidWords(
  transactions: readonly Transaction[],
  before: EditorState,
  { doc, schema, tr }: EditorState,
): Transaction | null {
  if (transactions.some(each => each.getMeta('preventAutolink'))) return null
  const { link, code } = schema.marks
  for (const { newRange } of rangesOnce(before.doc, transactions)) {
    const words = wordsEndedBy(doc, newRange)
    if (!words) continue
    for (const { index, 0: address } of words.text.matchAll(ADDRESS)) {
      const neighbours = words.text.charAt(index - 1) + words.text.charAt(index + address.length)
      if (!SCRIPT.test(neighbours)) continue
      const from = words.from + index
      const to = from + address.length
      const isPlain = !doc.rangeHasMark(from, to, link) && !doc.rangeHasMark(from, to, code)
      if (isPlain && linkTarget(address)) tr.addMark(from, to, link.create({ href: address }))
    }
  }
  return tr.docChanged ? tr : null
}

/** The text without blanks that stands right before a new blank, or before the end of a line that was split. */
function wordsEndedBy(doc: Node, { from, to }: Range): { from: number; text: string } | null {
  const $from = doc.resolve(from)
  if (from === to || !$from.parent.isTextblock) return null
  const start = $from.start()
  const line = doc.textBetween(start, Math.min(to, $from.end()), '', ' ')
  if (to <= $from.end() && !/\s$/.test(line)) return null
  const written = line.trimEnd()
  const text = written.split(/\s/).at(-1)!
  return { from: start + written.length - text.length, text }
}
