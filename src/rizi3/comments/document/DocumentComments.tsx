import { useEffect, useState } from 'react'
import { isFeatureEnabled } from '../../shell/config/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { CommentCard } from '../cards/CommentCard.tsx'
import { CommentInput } from '../input/CommentInput.tsx'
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
  const isShown = memoId && hostProps?.isPC && !commentsHidden && isFeatureEnabled('DOC_COMMENT', hostProps)
  return isShown ? <CommentList memoId={memoId} /> : null
}

function CommentList({ memoId }: { memoId: string }) {
  const translate = useTranslate()
  const { comments, hasMore, listLoaded } = useComments()
  const [editingId, setEditingId] = useState<string | null>(null)
  const [isWriting, setWriting] = useState(false)
  useEffect(followDocumentComments, [])

  /** A reply begins with the name of the one it answers. */
  const [reply, setReply] = useState<CommentItem | null>(null)
  const mention = reply && {
    type: 'doc',
    content: [
      {
        type: 'paragraph',
        content: [
          { type: 'mention', attrs: { id: reply.author.userId, label: reply.author.name } },
          { type: 'text', text: ' ' },
        ],
      },
    ],
  }

  function endWriting() {
    setReply(null)
    setWriting(false)
  }

  if (!listLoaded) return null
  return (
    <section
      className="memo-document-comments"
      data-export-exclude=""
      aria-label={translate('memo.comment.select.title')}
    >
      <DocumentLikeBar memoId={memoId} />
      {comments.map((comment, at) => (
        <CommentCard
          // The server may list a comment on two pages.
          // biome-ignore lint/suspicious/noArrayIndexKey: the same comment can stand twice
          key={`${comment.id} ${at}`}
          comment={comment}
          isWeb
          active={comment.id === editingId}
          onActivate={({ id }) => setEditingId(id)}
          onCancel={() => setEditingId(null)}
          onSend={async (id, payload) => {
            if (await updateComment(id, payload)) setEditingId(null)
          }}
          onDelete={id => void removeComment(id)}
          onResolve={id => void resolveComment(id)}
          onLike={toggleLike}
          onReply={comment => {
            setReply(comment)
            setWriting(true)
          }}
        />
      ))}
      {hasMore && (
        <Button data-size="small" data-style="ghost" onClick={() => void loadMore()}>
          {translate('memory.show.more')}
        </Button>
      )}
      {isWriting ? (
        <CommentInput
          key={reply?.id}
          initialContent={mention}
          autoFocus
          defaultExpanded
          onSend={async payload => {
            if (await addComment(payload)) endWriting()
          }}
          onCancel={endWriting}
        />
      ) : (
        // The editor loads when somebody writes.
        <button type="button" className="memo-comment-invitation" onClick={() => setWriting(true)}>
          {translate('memo.comment.input.placeholder')}
        </button>
      )}
    </section>
  )
}
