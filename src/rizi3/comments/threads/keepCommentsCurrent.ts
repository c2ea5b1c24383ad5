import type { Editor } from '@tiptap/core'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { findBlockPosById } from '../../blocks/cards/cardElement.ts'
import { rebuildAnchorFromParts } from '../../collab/anchors/anchorParts.ts'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import {
  type CommentAnchor,
  createCommentAnchor,
  type ResolvedRange,
  resolveCommentAnchor,
} from '../../collab/anchors/commentAnchor.ts'
import { currentYTransaction } from '../../editing/yjs/currentYTransaction.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import type { AnchoredThread, AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { findNearestTextMatch } from '../anchoring/findNearestTextMatch.ts'
import { trimToLeaves } from '../anchoring/leavesIn.ts'
import { createAnchorPart } from '../anchoring/refreshAnchorPositions.ts'
import { type ReanchorCause, remapAnchors, type ThreadPlaces } from '../anchoring/remapAnchors.ts'
import { endLiveThreads, extentOf, LOST_GRACE, publishLiveThreads } from './liveThreads.ts'
import {
  changePendingComments,
  getPendingComments,
  isPending,
  openPendingComments,
  type PendingComment,
  usePendingComments,
} from './pendingComment.ts'
import { followThreads, loadThreads, reanchorThreads, useSelectComments } from './selectComments.ts'

/** Loads the threads of the memo in the editor and keeps them on their content. Returns what ends it. */
export function keepCommentsCurrent(editor: Editor): () => void {
  /** Comments being written keep their places like threads. */
  function threads(): readonly AnchoredThread[] {
    const { threads } = useSelectComments.getState()
    const pending = getPendingComments()
    return pending.length ? [...threads, ...pending] : threads
  }

  function reanchor(updates: AnchorUpdate[], cause: ReanchorCause) {
    if (useEditorStore.getState().compatBlocked) return
    const moved = new Map(updates.map(update => [update.threadId, update]))
    console.log('[reanchor]', cause, [...moved.keys()])
    const others = updates.filter(({ threadId }) => !isPending(threadId))
    if (others.length < updates.length) {
      changePendingComments(pending => {
        const { anchor, anchorText } = moved.get(pending.id) ?? pending
        return { ...pending, anchor, anchorText }
      })
    }
    if (others.length) reanchorThreads(others)
  }

  let regrace: ReturnType<typeof setTimeout> | undefined
  /** The comments being written, or those of before: the native app may close its input before their threads are here. */
  let written: readonly PendingComment[] = []
  /** What the words of these comments were before the change that is being followed. Colleagues may write in them. */
  const words = new Map<string, string>()

  function publish(places: ThreadPlaces) {
    // What these change leads here again.
    if (followPending(places) || followSent(places)) return
    const hasLost = publishLiveThreads(editor, places)
    if (!hasLost || regrace) return
    // A colleague has changed their blocks, and gives them new anchors in a moment.
    void loadThreads()
    regrace = setTimeout(() => {
      regrace = undefined
      anchors.locate()
    }, LOST_GRACE)
  }

  /** Notes which comments being written have lost their words. Answers whether that has changed anything. */
  function followPending({ ranges, changed }: ThreadPlaces): boolean {
    const followed = new Map<string, PendingComment>()
    for (const comment of getPendingComments()) {
      const { id, isLost = false } = comment
      const kept = ranges.get(id) ?? []
      const isGone = !kept.length
      const anchor =
        isGone || changed.has(id) ? (findCards(comment.anchor) ?? findArrived(comment, kept)) : null
      if (anchor) {
        console.log('[reanchor]', 'remote change', [id])
        followed.set(id, { ...comment, anchor, isLost: false })
      } else if (isGone !== isLost) followed.set(id, { ...comment, isLost: isGone })
      if (!isGone) words.set(id, getAnchorText(editor.state.doc, kept, ' ', comment.anchor))
    }
    if (followed.size) changePendingComments(pending => followed.get(pending.id) ?? pending)
    return followed.size > 0
  }

  /** Brings threads to words that moved while their first comment was written. Answers whether there is one. */
  function followSent({ ranges }: ThreadPlaces): boolean {
    const pending = getPendingComments()
    if (pending.length) written = pending
    const moved = written.filter(({ anchor, begunAt }) => anchor !== begunAt)
    if (!moved.length) return false
    const updates = useSelectComments.getState().threads.flatMap(({ id: threadId, anchor: sent }) => {
      const comment = ranges.get(threadId)?.length
        ? undefined
        : moved.find(({ begunAt }) => isEqualJson(begunAt, sent))
      return comment ? { threadId, anchor: comment.anchor, anchorText: comment.anchorText } : []
    })
    if (updates.length) reanchorThreads(updates)
    return updates.length > 0
  }

  /** The anchor on whole blocks where they are now. Null without any, and when none has moved. */
  function findCards(anchor: CommentAnchor): CommentAnchor | null {
    const parts = anchor.parts?.map(part => {
      const position = part.card ? findBlockPosById(editor, part.card.id, part.card.type) : null
      if (position === null) return part
      const end = position + editor.state.doc.nodeAt(position)!.nodeSize
      return createAnchorPart(editor, position, end, part) ?? part
    })
    return parts && !isEqualJson(parts, anchor.parts) ? rebuildAnchorFromParts(editor, anchor, parts) : null
  }

  /**
   * Nobody else knows of comments being written, and so nobody gives them new anchors. Their words are those that the change
   * which is being applied has inserted, as when a colleague splits or moves their line or restores them, and those that
   * are still in place.
   */
  function findArrived({ id, anchor, anchorText }: PendingComment, kept: readonly ResolvedRange[]) {
    const known = currentYTransaction(editor.state)?.beforeState
    if (!known || (kept.length && anchor.parts)) return null
    const place = resolveCommentAnchor(editor, anchor)
    const { doc } = editor.state
    const rest = kept.flatMap(part => trimToLeaves(doc, part) ?? [])
    const start = rest[0]?.from ?? place?.from
    const end = rest.at(-1)?.to ?? place?.to
    const hasArrived = (position: number) => {
      const item = relativePositionAt(editor.state, position)?.item
      return Boolean(item && item.clock >= (known.get(item.client) ?? 0))
    }
    const isTheirs = ({ from, to }: ResolvedRange) =>
      (from === start || hasArrived(from)) &&
      (to === end || hasArrived(to - 1)) &&
      rest.every(part => from <= part.from && part.to <= to)
    const near = start ?? extentOf(id)?.from ?? 0
    const range =
      findNearestTextMatch(doc, anchorText, near, isTheirs) ??
      findNearestTextMatch(doc, words.get(id) ?? '', near, isTheirs)
    const isSame = range?.from === kept[0]?.from && range?.to === kept.at(-1)?.to
    return range && !isSame ? createCommentAnchor(editor, range.from, range.to) : null
  }

  const leavePending = openPendingComments(useEditorStore.getState().docLocalId ?? '')
  const anchors = remapAnchors(editor, { threads, reanchor, onPlaces: publish })
  const ends = [
    leavePending,
    useSelectComments.subscribe(anchors.locate),
    usePendingComments.subscribe(anchors.locate),
    useCommentViewStore.subscribe(anchors.locate),
    followThreads(),
    anchors.end,
  ]
  return () => {
    clearTimeout(regrace)
    for (const end of ends) end()
    endLiveThreads()
  }
}
