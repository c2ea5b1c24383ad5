import type { Editor } from '@tiptap/core'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import { createCommentAnchor, type ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { relativePositionAt, xmlTextsIn } from '../../editing/yjs/relativePositions.ts'
import {
  type AnchoredThread,
  type AnchorUpdate,
  recordAnchorChangeInUndoItem,
  type StackItem,
} from './anchorHistory.ts'
import { findNearestTextMatch } from './findNearestTextMatch.ts'

/** Only the latest steps count: threads arrive within seconds. */
const LATEST_STEPS = 20

/** Whether a step deleted or inserted this item. */
export const isAmong = (items: StackItem['insertions'], id: Y.ID | null | undefined): boolean =>
  Boolean(id && Y.isDeleted(items, id))

/**
 * Finds the content of a thread that a colleague wrote while this user moved, split or converted it: one of the latest
 * undo steps deleted the commented characters and inserted the same text anew.
 */
export function recoverLateThread(
  editor: Editor,
  { id: threadId, anchor: before, anchorText }: AnchoredThread,
  undoStack: readonly StackItem[],
): AnchorUpdate | null {
  const { item } = before.from
  if (!item || before.parts) return null
  const first = Y.createID(item.client, item.clock)
  const step = undoStack.slice(-LATEST_STEPS).find(({ deletions }) => isAmong(deletions, first))
  if (!step) return null
  const isWrittenAnew = ({ from }: ResolvedRange) =>
    isAmong(step.insertions, relativePositionAt(editor.state, from)?.item)
  const place = findMoved(editor, first, step) ?? 0
  const range = findNearestTextMatch(editor.state.doc, anchorText, place, isWrittenAnew, Infinity)
  const fresh = range && createCommentAnchor(editor, range.from, range.to)
  if (!fresh) return null
  const anchor = { ...before, ...fresh }
  recordAnchorChangeInUndoItem(editor, [{ threadId, before, after: anchor }], step)
  return { threadId, anchor, anchorText: getAnchorQuote(editor, anchor) }
}

/** Where a deleted character stands in the copy of its text that the same step inserted: the same words may stand before it. */
function findMoved({ state }: Editor, character: Y.ID, { deletions, insertions }: StackItem): number | null {
  const { parent } = Y.getItem(ySyncPluginKey.getState(state)!.doc.store, character)
  if (!(parent instanceof Y.XmlText)) return null
  const old = charactersIn(parent, deletions)
  const offset = old.ids.findIndex(id => Y.compareIDs(id, character))
  for (const { text, from } of xmlTextsIn(state)) {
    const copy = charactersIn(text, insertions)
    const start = copy.text.indexOf(old.text)
    if (offset >= 0 && start >= 0) return from + copy.indexes[start + offset]
  }
  return null
}

/** The characters of a Y.XmlText that a step deleted or inserted, with the id of each and its index among those that are left. */
function charactersIn({ _start }: Y.XmlText, among: StackItem['insertions']) {
  let text = ''
  const ids: Y.ID[] = []
  const indexes: number[] = []
  let index = 0
  for (let item = _start; item; item = item.right) {
    if (!(item.content instanceof Y.ContentString)) continue
    for (let at = 0; at < item.length; at++) {
      const id = Y.createID(item.id.client, item.id.clock + at)
      if (!isAmong(among, id)) continue
      text += item.content.str[at]
      ids.push(id)
      indexes.push(index + at)
    }
    if (!item.deleted) index += item.length
  }
  return { text, ids, indexes }
}
