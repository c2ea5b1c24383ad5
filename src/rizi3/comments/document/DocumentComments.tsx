import type { JSONContent } from '@tiptap/core'
import { useEffect, useState } from 'react'
import { isFeatureEnabled } from '../../shell/config/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { CommentCard } from '../cards/CommentCard.tsx'
import { CommentInput } from '../input/CommentInput.tsx'
import { openCommentInput } from '../input/openCommentInput.ts'
import { readAttachment } from '../threads/commentAttachments.ts'
import { mergeReplyPrefix, parseCommentContent } from '../threads/commentContent.ts'
import { commentDrafts, withEdited } from '../threads/commentDrafts.ts'
import type { CommentItem } from '../threads/commentRecords.ts'
import styles from './DocumentComments.css?inline'
import { DocumentLikeBar } from './DocumentLikeBar.tsx'
import {
  addComment,
  followDocumentComments,
  loadMore,
  removeComment,
  resolveComment,
  toggleLike,
  updateComment,
  useComments,
} from './documentComments.ts'

addStyles(styles)

/** The likes and comments of the memo as a whole, below its text. */
export default function DocumentComments() {
  const hostProps = useHostProps()
  const { commentsHidden } = useCommentViewStore()
  useEditorStore(state => state.documentId)
  const memoId = getCurrentMemoId()
  const isShown = memoId && !commentsHidden && isFeatureEnabled('DOC_COMMENT', hostProps)
  return isShown ? <CommentList key={memoId} memoId={memoId} isPC={Boolean(hostProps?.isPC)} /> : null
}

function CommentList({ memoId, isPC }: { memoId: string; isPC: boolean }) {
  const translate = useTranslate()
  const { comments, hasMore, listLoaded } = useComments()
  const [edited, setEdited] = useState<CommentItem | null>(null)
  /** Another object with each "Reply", which takes the focus. A draft of before comes back without it. */
  const [writing, setWriting] = useState<'kept' | object | null>(() =>
    commentDrafts.has(memoId) ? 'kept' : null,
  )
  useEffect(followDocumentComments, [])

  const [reply, setReply] = useState<CommentItem | null>(null)
  const draft = commentDrafts.get(memoId)

  /** The native app has an input of its own, in a page that sends the comment itself. */
  function write(to: CommentItem | null) {
    if (!isPC) return openCommentInput(to ? { type: 'reply', content: mentionOf(to) } : { type: 'create' })
    setReply(to)
    setWriting({})
  }

  function edit(comment: CommentItem) {
    if (isPC) return setEdited(comment)
    const { id, content, attachments } = comment
    openCommentInput({
      type: 'edit',
      id,
      content: parseCommentContent(content),
      attachments: attachments.map(readAttachment),
    })
  }

  function endWriting() {
    commentDrafts.delete(memoId)
    setReply(null)
    setWriting(null)
  }

  if (!listLoaded) return null
  const isGone = (comment: CommentItem) => !comments.includes(comment)
  return (
    <section
      className="memo-document-comments"
      data-export-exclude=""
      aria-label={translate('memo.comment.select.title')}
      onMouseDown={keepFocus}
    >
      <DocumentLikeBar memoId={memoId} />
      {withEdited(comments, edited).map((comment, at) => (
        <CommentCard
          // The server may list a comment on two pages.
          // biome-ignore lint/suspicious/noArrayIndexKey: the same comment can stand twice
          key={`${comment.id} ${at}`}
          comment={comment}
          isWeb={isPC}
          active={comment.id === edited?.id || isGone(comment)}
          obstacle={isGone(comment) ? translate('memo.comment.gone') : undefined}
          onActivate={edit}
          onCancel={() => setEdited(null)}
          onSend={updateComment}
          onDelete={id => void removeComment(id)}
          onResolve={id => void resolveComment(id)}
          onLike={toggleLike}
          onReply={write}
        />
      ))}
      {hasMore && (
        <Button data-size="small" data-style="ghost" onClick={() => void loadMore()}>
          {translate('memory.show.more')}
        </Button>
      )}
      {writing ? (
        <CommentInput
          key={reply?.id}
          initialContent={mergeReplyPrefix(draft?.content ?? null, reply && mentionOf(reply))}
          initialAttachments={draft?.attachments}
          uploadKey={draft?.uploadKey}
          onDraft={draft => commentDrafts.keep(memoId, draft)}
          autoFocus={writing !== 'kept' && writing}
          defaultExpanded
          onSend={addComment}
          onSent={endWriting}
          onCancel={endWriting}
          onClose={() => setWriting(null)}
        />
      ) : (
        // The editor loads when somebody writes.
        <button type="button" className="memo-comment-invitation" onClick={() => write(null)}>
          {translate('memo.comment.input.placeholder')}
        </button>
      )}
    </section>
  )
}

/** A reply begins with the name of the one it answers. */
function mentionOf({ author }: CommentItem): JSONContent {
  const mention = { type: 'mention', attrs: { id: author.userId, label: author.name } }
  return {
    type: 'doc',
    content: [{ type: 'paragraph', content: [mention, { type: 'text', text: ' ' }] }],
  }
}
