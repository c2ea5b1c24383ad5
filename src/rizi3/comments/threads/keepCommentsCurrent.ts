import type { Editor } from '@tiptap/core'
import { createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import type { AnchoredThread, AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { findNearestTextMatch } from '../anchoring/findNearestTextMatch.ts'
import { remapAnchors, type ThreadPlaces } from '../anchoring/remapAnchors.ts'
import { answerAnchorRequests } from '../phone/answerAnchorRequests.ts'
import { LOST_GRACE, PENDING_COMMENT_ID, publishLiveThreads } from './liveThreads.ts'
import { getPendingComment, pendingCommentStore, setPendingComment } from './pendingComment.ts'
import { followThreads, loadThreads, reanchorThreads, useSelectComments } from './selectComments.ts'

/** Loads the threads of the memo in the editor and keeps them on their content. Returns what ends it. */
export function keepCommentsCurrent(editor: Editor): () => void {
  /** The comment being written keeps its place like a thread. */
  function threads(): readonly AnchoredThread[] {
    const { threads } = useSelectComments.getState()
    const pending = getPendingComment()
    return pending ? [...threads, { id: PENDING_COMMENT_ID, ...pending }] : threads
  }

  function reanchor(updates: AnchorUpdate[]) {
    if (useEditorStore.getState().compatBlocked) return
    const pending = getPendingComment()
    const moved = updates.find(({ threadId }) => threadId === PENDING_COMMENT_ID)
    if (pending && moved)
      setPendingComment({ ...pending, anchor: moved.anchor, anchorText: moved.anchorText })
    const others = updates.filter(update => update !== moved)
    if (others.length) reanchorThreads(others)
  }

  /** Where the content of the comment being written last was. */
  let lastPending = 0
  let regrace: ReturnType<typeof setTimeout> | undefined

  function publish(places: ThreadPlaces) {
    const [range] = places.ranges.get(PENDING_COMMENT_ID) ?? []
    if (range) lastPending = range.from
    else if (getPendingComment() && renewPending()) return
    const hasLost = publishLiveThreads(editor, places)
    if (!hasLost || regrace) return
    // A colleague has changed their blocks, and gives them new anchors in a moment.
    void loadThreads()
    regrace = setTimeout(() => {
      regrace = undefined
      anchors.locate()
    }, LOST_GRACE)
  }

  /** Nobody else knows of the comment being written: its words are found again by themselves. */
  function renewPending(): boolean {
    const pending = getPendingComment()!
    const range = findNearestTextMatch(editor.state.doc, pending.anchorText, lastPending)
    const anchor = range && createCommentAnchor(editor, range.from, range.to)
    if (anchor) setPendingComment({ ...pending, anchor })
    return anchor !== null
  }

  const anchors = remapAnchors(editor, { threads, reanchor, onPlaces: publish })
  const ends = [
    useSelectComments.subscribe(anchors.locate),
    pendingCommentStore.subscribe(anchors.locate),
    useCommentViewStore.subscribe(anchors.locate),
    followThreads(),
    answerAnchorRequests(editor),
    anchors.end,
  ]
  return () => {
    clearTimeout(regrace)
    for (const end of ends) end()
    setPendingComment(null)
  }
}
