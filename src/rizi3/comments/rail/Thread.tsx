import { memo, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { CommentCard } from '../cards/CommentCard.tsx'
import { CommentInput } from '../input/CommentInput.tsx'
import { commentDrafts, withEdited } from '../threads/commentDrafts.ts'
import type { CommentItem } from '../threads/commentRecords.ts'
import { dropFinished, type LiveThread } from '../threads/liveThreads.ts'
import {
  deleteThreadComment,
  replyThread,
  resolveThread,
  toggleThreadLike,
  toSelectCommentItem,
  updateThreadComment,
} from '../threads/selectComments.ts'
import { selectThread, useRailState } from './railState.ts'

const COLLAPSED_HEIGHT = 168

/** The comments of a thread, and, while it is open, the input for a reply. Drawn anew only when the thread itself changes. */
export const Thread = memo(function Thread({ live, isOpen }: { live: LiveThread; isOpen: boolean }) {
  const { thread, text: quote, lost } = live
  const { id } = thread
  const [edited, setEdited] = useState<CommentItem | null>(null)
  const comments = withEdited(thread.comments, edited)
  const translate = useTranslate()
  const autoFocus = useRailState(({ replyTo }) => replyTo?.id === id && replyTo)
  const chosenId = useRailState(({ editingId }) => comments.find(comment => comment.id === editingId)?.id)
  const [sent, setSent] = useState(0)
  const isGone = (comment: CommentItem) => !thread.comments.includes(comment)
  // What was begun in a lost thread can't be opened again, so it stays open.
  const editingId = lost ? comments.find(comment => commentDrafts.has(comment.id))?.id : chosenId
  const obstacle = lost && translate(lost === 'text' ? 'memo.comment.text.gone' : 'memo.comment.gone')

  function endEditing() {
    useRailState.setState({ editingId: null })
    dropFinished()
  }

  function endReply() {
    commentDrafts.delete(id)
    useRailState.setState({ replyTo: null })
    setSent(count => count + 1)
    dropFinished()
  }

  const draft = commentDrafts.get(id)
  return (
    <div className="memo-comment-thread">
      {comments.map((comment, at) => (
        <CommentCard
          key={comment.id}
          comment={toSelectCommentItem(comment, thread, at === 0 && thread.canResolve)}
          active={comment.id === editingId || isGone(comment)}
          isWeb
          obstacle={isGone(comment) ? translate('memo.comment.gone') : obstacle}
          quoteText={at === 0 ? quote || thread.anchorText : undefined}
          collapsedMaxHeight={isOpen ? undefined : COLLAPSED_HEIGHT}
          onActivate={() => {
            selectThread(id)
            setEdited(comment)
            useRailState.setState({ editingId: comment.id })
          }}
          onCancel={endEditing}
          onSend={updateThreadComment}
          onDelete={commentId => void deleteThreadComment(thread, commentId)}
          onLike={toggleThreadLike}
          onReply={() => {
            selectThread(id)
            useRailState.setState({ replyTo: { id } })
          }}
          onResolve={() => void resolveThread(thread)}
        />
      ))}
      {(isOpen || lost) && !editingId && (
        <CommentInput
          key={`${id} ${sent}`}
          initialContent={draft?.content}
          initialAttachments={draft?.attachments}
          uploadKey={draft?.uploadKey}
          autoFocus={autoFocus}
          obstacle={obstacle}
          onDraft={reply => commentDrafts.keep(id, reply)}
          onSend={payload => replyThread(id, payload)}
          onSent={endReply}
          onCancel={endReply}
          onClose={() => selectThread(null)}
        />
      )}
    </div>
  )
})
