import type { Range } from '@tiptap/core'
import type { EditorState } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { xmlTextsIn } from '../yjs/relativePositions.ts'

/**
 * Puts a text in place of each range of letters, given in their order, in the shared document itself. A change of the
 * editor would write a whole stretch of each line anew: comments would lose their words in it, and others what they write.
 */
export function replaceSharedText(state: EditorState, ranges: readonly Range[], replacement: string) {
  const texts = xmlTextsIn(state)
  let at = texts.length - 1
  const replaceAll = () => {
    for (const { from, to } of [...ranges].reverse()) {
      while (texts[at].from > from) at--
      const { text, from: start, to: end } = texts[at]
      // Behind the first letter it takes that one's look, and stays within a comment on the range.
      const first = String.fromCodePoint(state.doc.textBetween(from, to).codePointAt(0)!).length
      const index = from - start
      text.insert(index + first, replacement)
      text.delete(index + first + replacement.length, Math.min(to, end) - from - first)
      text.delete(index, first)
      for (let next = at + 1; next < texts.length && texts[next].from < to; next++)
        texts[next].text.delete(0, Math.min(to, texts[next].to) - texts[next].from)
    }
  }
  ySyncPluginKey.getState(state)!.doc.transact(replaceAll, ySyncPluginKey)
}
