import type { Editor } from '@tiptap/core'
import { type CommentAnchor, createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import type { AnchoredThread, AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { findNearestTextMatch } from '../anchoring/findNearestTextMatch.ts'
import { remapAnchors, type ThreadPlaces } from '../anchoring/remapAnchors.ts'
import { LOST_GRACE, publishLiveThreads } from './liveThreads.ts'
import {
  changePendingComments,
  endPendingComments,
  getPendingComments,
  isPending,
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

  function reanchor(updates: AnchorUpdate[]) {
    if (useEditorStore.getState().compatBlocked) return
    const moved = new Map(updates.map(update => [update.threadId, update]))
    const others = updates.filter(({ threadId }) => !isPending(threadId))
    if (others.length < updates.length) {
      changePendingComments(pending => {
        const { anchor, anchorText } = moved.get(pending.id) ?? pending
        return { ...pending, anchor, anchorText }
      })
    }
    if (others.length) reanchorThreads(others)
  }

  /** Where the content of each comment being written last was. */
  let lastPending: ReadonlyMap<string, number> = new Map()
  let regrace: ReturnType<typeof setTimeout> | undefined

  function publish(places: ThreadPlaces) {
    const pending = getPendingComments()
    const fromOf = ({ id }: PendingComment) => places.ranges.get(id)?.[0]?.from ?? lastPending.get(id) ?? 0
    lastPending = new Map(pending.map(comment => [comment.id, fromOf(comment)]))
    if (renewPending(pending.filter(({ id }) => !places.ranges.get(id)?.length))) return
    const hasLost = publishLiveThreads(editor, places)
    if (!hasLost || regrace) return
    // A colleague has changed their blocks, and gives them new anchors in a moment.
    void loadThreads()
    regrace = setTimeout(() => {
      regrace = undefined
      anchors.locate()
    }, LOST_GRACE)
  }

  /** Nobody else knows of comments being written: their words are found again by themselves. */
  function renewPending(lost: readonly PendingComment[]): boolean {
    const renewed = new Map<string, CommentAnchor>()
    for (const { id, anchorText } of lost) {
      const range = findNearestTextMatch(editor.state.doc, anchorText, lastPending.get(id)!)
      const anchor = range && createCommentAnchor(editor, range.from, range.to)
      if (anchor) renewed.set(id, anchor)
    }
    if (!renewed.size) return false
    changePendingComments(pending => ({ ...pending, anchor: renewed.get(pending.id) ?? pending.anchor }))
    return true
  }

  const anchors = remapAnchors(editor, { threads, reanchor, onPlaces: publish })
  const ends = [
    useSelectComments.subscribe(anchors.locate),
    usePendingComments.subscribe(anchors.locate),
    useCommentViewStore.subscribe(anchors.locate),
    followThreads(),
    anchors.end,
  ]
  return () => {
    clearTimeout(regrace)
    for (const end of ends) end()
    endPendingComments()
  }
}
