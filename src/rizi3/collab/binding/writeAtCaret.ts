import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { type ProsemirrorBinding, yUndoPluginKey } from '@tiptap/y-tiptap'
import { simpleDiffStringWithCursor } from 'lib0/diff'
import * as Y from 'yjs'
import { unmatchedRuns } from '../../../common/unmatchedRuns.ts'
import { caretsOfOthers } from './caretsOfOthers.ts'
import { writeBetween } from './childrenBetween.ts'
import { LEAF } from './findLetters.ts'
import { childrenOf, textOf } from './sharedItems.ts'
import { withClientId } from './withClientId.ts'

/**
 * Writes what changes in a line's text where the caret is. Left to itself, y-tiptap compares the texts: of two equal letters side
 * by side it takes the second for the new one, and that may be the first of what a colleague has written there.
 */
export function writeAtCaret(binding: ProsemirrorBinding, line: Y.XmlFragment, node: Node) {
  const children = line.toArray()
  const texts = children.map(child =>
    child instanceof Y.XmlText ? textOf(childrenOf(child as unknown as Y.XmlElement)) : LEAF,
  )
  const before = texts.join('')
  const after = node.textBetween(0, node.content.size, '', LEAF)
  const change = simpleDiffStringWithCursor(
    before,
    after,
    startOfChange(binding.prosemirrorView!.state, node),
  )
  const { remove, insert } = change
  let { index } = change
  if (insert.includes(LEAF) || before.slice(index, index + remove).includes(LEAF))
    return keepTextBehind(binding, line, node, texts, change)
  for (const [at, text] of children.entries()) {
    const { length } = texts[at]
    if (text instanceof Y.XmlText && index >= 0 && index + remove <= length)
      return replaceWords(text, index, before.slice(index, index + remove), insert)
    index -= length
  }
}

/**
 * Where mentions or line breaks come or go, keeps the Y.XmlText behind them: y-tiptap would write it anew, and undo would bring
 * back the old one without what others have written since. Of a text that they part, the beginning keeps it, unless others write
 * in the end.
 */
function keepTextBehind(
  binding: ProsemirrorBinding,
  line: Y.XmlFragment,
  node: Node,
  texts: readonly string[],
  { index, remove, insert }: ReturnType<typeof simpleDiffStringWithCursor>,
) {
  const end = index + remove
  const inserted = index + insert.lastIndexOf(LEAF) + 1
  let at = 0
  let start = 0
  while (at < texts.length - 1 && start + texts[at].length <= end) start += texts[at++].length
  const behind = line.get(at)
  const gone = end - start
  const isInUse = caretsOfOthers(binding.doc).some(caret => caret.type === behind && caret.index > gone)
  if (inserted === node.content.size || (index > start && !isInUse)) return
  if (behind instanceof Y.XmlText) behind.delete(0, gone)
  writeBetween(binding, line, 0, at, node.cut(0, inserted))
}

/** A change begins where the selection was before it, or where it is now, whichever comes first in the line. */
function startOfChange(state: EditorState, line: Node): number {
  const { $from } = state.selection
  if ($from.parent !== line) return Infinity
  const { prevSel } = yUndoPluginKey.getState(state)!
  const places = [$from.pos, ...(prevSel ? [prevSel.absAnchor, prevSel.absHead] : [])]
  return Math.min(...places.filter(place => place >= $from.start())) - $from.start()
}

/**
 * Replaces a part of a line's text. Where most of its words stay, as when another one is dragged over them or lines of code are
 * indented, only the others are written: a colleague may be typing among those that stay.
 */
function replaceWords(text: Y.XmlText, start: number, before: string, after: string) {
  // Each Chinese character counts as a word.
  const [older, newer] = [before, after].map(words => words.match(/\w+|./gsu) ?? [])
  const runs = unmatchedRuns(older, newer, { isSame: (one, other) => one === other, keyOf: word => word })
  const deleted = runs.reduce((sum, { fromA, toA }) => sum + toA - fromA, 0)
  // Where two people write a sentence anew, each would delete the few words that the other keeps.
  const whole = { fromA: 0, toA: older.length, fromB: 0, toB: newer.length }
  let index = start
  let wordsBefore = 0
  for (const { fromA, toA, fromB, toB } of deleted < older.length / 2 ? runs : [whole]) {
    index += newer.slice(wordsBefore, fromB).join('').length
    wordsBefore = fromB
    text.delete(index, older.slice(fromA, toA).join('').length)
    if (fromB < toB) insertBehindOthers(text, index, newer.slice(fromB, toB).join(''))
  }
}

/**
 * What several clients insert in one place stands in the order of their ids. Whoever begins to write behind a colleague's letter
 * first leaves a deleted mark there, under one of the greatest ids: what the colleague has typed since, which is still on its
 * way, gets its place before the mark.
 */
function insertBehindOthers(text: Y.XmlText, index: number, letters: string) {
  const yDoc = text.doc!
  const { item } = Y.createRelativePositionFromTypeIndex(text, index, -1)
  if (item?.client !== yDoc.clientID && caretsOfOthers(yDoc).some(({ type }) => type === text))
    withClientId(yDoc, (yDoc.clientID | 0xf0000000) >>> 0, () => {
      text.insertEmbed(index, {})
      text.delete(index, 1)
    })
  text.insert(index, letters)
}
