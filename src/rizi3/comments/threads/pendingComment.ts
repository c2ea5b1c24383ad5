import { create } from 'zustand'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { randomId } from '../../../common/randomId.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { onOtherUser } from '../../shell/config/hostConfiguration.ts'
import { useRailState } from '../rail/railState.ts'
import { commentDrafts } from './commentDrafts.ts'

/** A new comment that is being written, and its place. */
export interface PendingComment {
  /** Its place and highlight are found under this id, like those of a thread. */
  id: string
  anchor: CommentAnchor
  /** The anchor when its input opened. The native app sends the comment with it. */
  begunAt: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
  /** Somebody has deleted its words. It can't be sent until they are back. */
  isLost?: boolean
}

type Pending = readonly PendingComment[]

/** The new comments being written, oldest first: one may be left half written for another. */
export const usePendingComments = create<{ pending: Pending }>()(() => ({ pending: [] }))

/** What was left half written in memos that are closed, by their local ids. */
const left = new Map<string, Pending>()

onOtherUser(() => {
  left.clear()
  endPendingComments()
})

export const getPendingComments = () => usePendingComments.getState().pending

export const isPending = (id: string) => getPendingComments().some(pending => pending.id === id)

const halfWritten = () => getPendingComments().filter(({ id }) => commentDrafts.has(id))

/** Begins a comment, or none, or goes on with the one that was left half written at the same place. */
export function beginPendingComment(comment: Pick<PendingComment, 'anchor' | 'anchorText'> | null) {
  const pending = halfWritten()
  let begun = comment && pending.find(({ anchor }) => isEqualJson(anchor, comment.anchor))
  if (comment && !begun) {
    begun = { id: `pending-${randomId()}`, begunAt: comment.anchor, ...comment }
    pending.push(begun)
  }
  usePendingComments.setState({ pending })
  if (begun) useRailState.setState({ selectedId: begun.id, replyTo: { id: begun.id }, editingId: null })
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

/** Brings back what was left half written in this memo. Returns what puts it aside when the memo closes. */
export function openPendingComments(memo: string): () => void {
  // The native app may have begun one already.
  usePendingComments.setState({ pending: [...(left.get(memo) ?? []), ...getPendingComments()] })
  return () => {
    left.set(memo, halfWritten())
    usePendingComments.setState({ pending: [] })
    // It comes back without taking the focus.
    useRailState.setState({ replyTo: null })
  }
}
