import type { Editor } from '@tiptap/core'
import * as Y from 'yjs'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import { createCommentAnchor, type ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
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
  const range = findNearestTextMatch(editor.state.doc, anchorText, 0, isWrittenAnew, Infinity)
  const fresh = range && createCommentAnchor(editor, range.from, range.to)
  if (!fresh) return null
  const anchor = { ...before, ...fresh }
  recordAnchorChangeInUndoItem(editor, [{ threadId, before, after: anchor }], step)
  return { threadId, anchor, anchorText: getAnchorQuote(editor, anchor) }
}
