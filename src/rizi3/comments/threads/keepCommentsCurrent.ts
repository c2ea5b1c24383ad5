import type { Editor } from '@tiptap/core'
import { useEditorStore } from '../../shell/editorStore.ts'
import type { AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { type AnchoredThread, remapAnchors } from '../anchoring/remapAnchors.ts'
import { answerAnchorRequests } from '../phone/answerAnchorRequests.ts'
import { PENDING_COMMENT_ID, publishLiveThreads } from './liveThreads.ts'
import { getPendingComment, pendingCommentStore, setPendingComment } from './pendingComment.ts'
import { followThreads, reanchorThreads, useSelectComments } from './selectComments.ts'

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

  const anchors = remapAnchors(editor, {
    threads,
    reanchor,
    onPlaces: places => publishLiveThreads(editor, places),
  })
  const ends = [
    useSelectComments.subscribe(anchors.locate),
    pendingCommentStore.subscribe(anchors.locate),
    followThreads(),
    answerAnchorRequests(editor),
    anchors.end,
  ]
  return () => {
    for (const end of ends) end()
    setPendingComment(null)
  }
}
