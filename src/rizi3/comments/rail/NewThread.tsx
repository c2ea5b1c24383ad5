import { memo, useRef } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { CommentInput, type CommentSendPayload } from '../input/CommentInput.tsx'
import { commentDrafts } from '../threads/commentDrafts.ts'
import { endPendingComment, getPendingComments, type PendingComment } from '../threads/pendingComment.ts'
import { createThread } from '../threads/selectComments.ts'
import { selectThread, useRailState } from './railState.ts'

/** The input for a comment on something that has none yet. */
export const NewThread = memo(function NewThread({ comment }: { comment: PendingComment }) {
  const { id, anchorText, isLost } = comment
  const translate = useTranslate()
  const slot = useRef<HTMLDivElement>(null)
  const draft = commentDrafts.get(id)
  // One that was left half written comes back with the rail, while people write in the memo.
  const autoFocus = useRailState(({ replyTo }) => replyTo?.id === id && replyTo)

  async function send(payload: CommentSendPayload) {
    // The anchor may have moved while it was written.
    const latest = getPendingComments().find(pending => pending.id === id)
    return latest && !latest.isLost && createThread(payload, latest.anchor, latest.anchorText)
  }

  /** Only an empty comment is given up when the focus goes elsewhere. */
  function leave({ relatedTarget }: FocusEvent) {
    const isElsewhere = relatedTarget instanceof Element && !slot.current?.contains(relatedTarget)
    if (isElsewhere && !commentDrafts.has(id)) endPendingComment(id)
  }

  return (
    <div ref={slot}>
      {anchorText && <blockquote className="memo-comment-quote">{anchorText}</blockquote>}
      <CommentInput
        initialContent={draft?.content}
        initialAttachments={draft?.attachments}
        uploadKey={draft?.uploadKey}
        autoFocus={autoFocus}
        defaultExpanded
        obstacle={isLost ? translate('memo.comment.text.gone') : undefined}
        onSend={send}
        onSent={() => endPendingComment(id)}
        onCancel={() => endPendingComment(id)}
        onClose={() => (commentDrafts.has(id) ? selectThread(null) : endPendingComment(id))}
        onBlur={leave}
        onDraft={draft => commentDrafts.keep(id, draft)}
      />
    </div>
  )
})
