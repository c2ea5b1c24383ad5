import { create } from 'zustand'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'

/** The place of the new comment that is being written; null without one. */
export interface PendingComment {
  anchor: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
  /** Whether the rail beside the text or the native app has the input. */
  input: 'rail' | 'app'
}

export const pendingCommentStore = create<{ pending: PendingComment | null }>()(() => ({ pending: null }))

export const getPendingComment = () => pendingCommentStore.getState().pending

export const setPendingComment = (pending: PendingComment | null) => pendingCommentStore.setState({ pending })
