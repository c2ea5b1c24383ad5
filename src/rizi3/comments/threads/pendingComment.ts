import { create } from 'zustand'
import { randomId } from '../../../common/randomId.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { commentDrafts } from './commentDrafts.ts'

/** A new comment that is being written, and its place. */
export interface PendingComment {
  /** Its place and highlight are found under this id, like those of a thread. */
  id: string
  anchor: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
  /** Somebody has deleted its words. It can't be sent until they are back. */
  isLost?: boolean
}

/** The new comments being written, oldest first: one may be left half written for another. */
export const usePendingComments = create<{ pending: readonly PendingComment[] }>()(() => ({ pending: [] }))

export const getPendingComments = () => usePendingComments.getState().pending

export const isPending = (id: string) => getPendingComments().some(pending => pending.id === id)

/** Begins a comment, or none. Of the others, those stay in which something is written. */
export function beginPendingComment(comment: Omit<PendingComment, 'id'> | null) {
  const kept = getPendingComments().filter(({ id }) => commentDrafts.has(id))
  const begun = comment ? [{ id: `pending-${randomId()}`, ...comment }] : []
  usePendingComments.setState({ pending: [...kept, ...begun] })
}

export function changePendingComments(change: (pending: PendingComment) => PendingComment) {
  usePendingComments.setState({ pending: getPendingComments().map(change) })
}

export function endPendingComment(ended: string) {
  commentDrafts.delete(ended)
  if (isPending(ended))
    usePendingComments.setState({ pending: getPendingComments().filter(({ id }) => id !== ended) })
}

export function endPendingComments() {
  for (const { id } of getPendingComments()) endPendingComment(id)
}
