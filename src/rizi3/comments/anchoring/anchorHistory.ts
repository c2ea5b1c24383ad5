import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import type { CommentAnchor, SharedEditor } from '../../collab/anchors/commentAnchor.ts'
import { isRestoredHere } from '../../editing/yjs/relativePositions.ts'
import { leavesIn } from './leavesIn.ts'
import { refreshAnchorPositions } from './refreshAnchorPositions.ts'

export interface AnchoredThread {
  id: string
  anchor: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
}

/** A thread's new place, as `reanchorThreads` sends it to the server. */
export interface AnchorUpdate {
  threadId: string
  anchor: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
}

export interface AnchorChange {
  threadId: string
  before: CommentAnchor
  after: CommentAnchor
  /** `before` with positions that were fresh just before the change. An undo brings back only what this names. */
  restorable?: CommentAnchor
}

/** What undo and redo do to a thread's anchor, in the metadata of a stack item. */
interface AnchorHistoryRecord {
  before: CommentAnchor
  after: CommentAnchor
  /** The thread's anchor, unless something else has changed it since. */
  expected: CommentAnchor
}

export type StackItem = Y.UndoManager['undoStack'][number]
type AnchorRecords = Map<string, AnchorHistoryRecord>

const ANCHOR_HISTORY_META_KEY = 'commentAnchors'

const recordsOf = ({ meta }: StackItem): AnchorRecords | undefined => meta.get(ANCHOR_HISTORY_META_KEY)

const undoManagerIn = ({ state }: SharedEditor): Y.UndoManager | undefined =>
  yUndoPluginKey.getState(state)?.undoManager

/** Records changed anchors on an undo step, the newest one unless it is given, so that they go back and forth with it. */
export function recordAnchorChangeInUndoItem(
  editor: SharedEditor,
  changes: readonly AnchorChange[],
  item = undoManagerIn(editor)?.undoStack.at(-1),
) {
  const undoManager = undoManagerIn(editor)
  if (!item || !changes.length || undoManager!.undoing || undoManager!.redoing) return
  const records: AnchorRecords = recordsOf(item) ?? new Map()
  for (const { threadId, before, after, restorable = before } of changes) {
    const earlier = records.get(threadId)
    const isChained = earlier && isEqualJson(earlier.expected, before)
    records.set(threadId, { before: isChained ? earlier.before : restorable, after, expected: after })
  }
  item.meta.set(ANCHOR_HISTORY_META_KEY, records)
}

/**
 * The anchors that an undo or redo step puts back, for the threads that still have the anchor that the step expects. Call
 * it with the event "stack-item-popped", when the content of the step is in the editor.
 */
export function restoreAnchors(
  editor: SharedEditor,
  { stackItem, type }: { stackItem: StackItem; type: 'undo' | 'redo' },
  threads: readonly { id: string; anchor: CommentAnchor }[],
): AnchorUpdate[] {
  const records = recordsOf(stackItem)
  const undoManager = undoManagerIn(editor)
  if (!records || !undoManager) return []
  const opposite = (type === 'undo' ? undoManager.redoStack : undoManager.undoStack).at(-1)
  opposite?.meta.set(ANCHOR_HISTORY_META_KEY, records)
  return threads.flatMap(({ id, anchor: current }) => {
    const record = records.get(id)
    if (!record || !isEqualJson(current, record.expected)) return []
    const restored = type === 'undo' ? record.before : record.after
    const isBack = isAnchorRestored(editor, restored)
    // Without content, too, it goes back: an earlier step may restore that. Letters that others wrote may be left of it.
    const isTaken =
      opposite && edgesOf(current).every(({ item }) => item && Y.isDeleted(opposite.deletions, item))
    if (!isBack && !isTaken && isAnchorRestored(editor, current)) return []
    const anchor = isBack ? refreshAnchorPositions(editor, restored) : restored
    record.expected = anchor
    propagateAnchorRecord(undoManager, id, restored, anchor)
    return { threadId: id, anchor, anchorText: getAnchorQuote(editor, anchor) }
  })
}

/**
 * A new anchor for a thread whose content an undo or redo of this client has restored. Only this client can find that
 * content by the old one. Null for all other threads.
 */
export function renewRestoredAnchor(
  editor: SharedEditor,
  { id: threadId, anchor: old }: Pick<AnchoredThread, 'id' | 'anchor'>,
): AnchorUpdate | null {
  const { doc } = ySyncPluginKey.getState(editor.state)!
  const isRestored = edgesOf(old).some(edge => isRestoredHere(doc, edge))
  if (!isRestored || !isAnchorRestored(editor, old)) return null
  const anchor = refreshAnchorPositions(editor, old)
  if (isEqualJson(anchor, old)) return null
  propagateAnchorRecord(undoManagerIn(editor)!, threadId, old, anchor)
  return { threadId, anchor, anchorText: getAnchorQuote(editor, anchor) }
}

const edgesOf = (anchor: CommentAnchor): Y.RelativePosition[] =>
  [anchor, ...(anchor.parts ?? [])]
    .flatMap(({ from, to }) => [from, to])
    .map(edge => Y.createRelativePositionFromJSON(edge))

/** Whether there is content in the anchor again. */
function isAnchorRestored(editor: SharedEditor, anchor: CommentAnchor): boolean {
  return resolveAnchorRanges(editor, anchor).some(({ from, to }) => leavesIn(editor.state.doc, from, to).text)
}

/** Puts a refreshed anchor into the records of all steps that lead from or to the old one. */
export function propagateAnchorRecord(
  { undoStack, redoStack }: Y.UndoManager,
  threadId: string,
  old: CommentAnchor,
  refreshed: CommentAnchor,
) {
  for (const item of [...undoStack, ...redoStack]) {
    const record = recordsOf(item)?.get(threadId)
    if (!record) continue
    for (const field of ['before', 'after', 'expected'] as const)
      if (isEqualJson(record[field], old)) record[field] = refreshed
  }
}
