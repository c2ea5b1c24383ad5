import type { JSONContent } from '@tiptap/core'
import { ThumbsUp } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { useCommentTime } from '../../collab/anchors/formatCommentTime.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Avatar } from '../../ui/controls/Avatar.tsx'
import { Button } from '../../ui/controls/Button.tsx'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { CommentAttachmentList } from '../input/CommentAttachmentList.tsx'
import { CommentInput, type CommentSendPayload } from '../input/CommentInput.tsx'
import { CommentRichText } from '../input/CommentRichText.tsx'
import { type CommentAttachment, readAttachment } from '../threads/commentAttachments.ts'
import { parseCommentContent } from '../threads/commentContent.ts'
import { commentDrafts, type UnsentComment } from '../threads/commentDrafts.ts'
import type { CommentItem } from '../threads/commentRecords.ts'
import { CommentActions } from './CommentActions.tsx'
import styles from './CommentCard.css?inline'
import { CommentPreview } from './CommentPreview.tsx'

addStyles(styles)

interface CommentCardProps {
  comment: CommentItem
  /** Shows the input to edit it in place of its text. */
  active?: boolean
  /** Shows the actions as a bar of buttons. */
  isWeb?: boolean
  /** The commented text. */
  quoteText?: string
  avatarSize?: number
  /** Why nothing can be done with the comment now. It has no actions then. */
  obstacle?: string
  /** A longer comment is cut off there, with a button to show the rest. In px. */
  collapsedMaxHeight?: number
  onActivate(comment: CommentItem): void
  onDelete(id: string): void
  /** Ends the input in which the comment is edited. */
  onCancel(): void
  /** Answers whether the server took the change. */
  onSend(id: string, payload: CommentSendPayload): Promise<boolean>
  onLike(id: string): void
  onReply(comment: CommentItem): void
  onResolve(id: string): void
}

/** One comment: who wrote it and when, what it says, and what can be done with it. One that fails takes no other along. */
export function CommentCard(props: CommentCardProps) {
  return (
    <ErrorBoundary resetKey={props.comment} reportType="CommentEditorCrash">
      <Card {...props} />
    </ErrorBoundary>
  )
}

function Card({ comment, ...props }: CommentCardProps) {
  const { id, author, likeCount = 0, liked, createTime, updateTime } = comment
  const { active = false, isWeb = false, quoteText, avatarSize = 28 } = props
  const translate = useTranslate()
  const time = useCommentTime(createTime)
  const content = useMemo(() => parseCommentContent(comment.content), [comment.content])
  const attachments = useMemo(() => comment.attachments.map(readAttachment), [comment.attachments])
  const [isMenuOpen, setMenuOpen] = useState(false)
  const isEdited = Boolean(updateTime) && updateTime !== createTime
  return (
    <article
      data-comment-card=""
      className="memo-comment-card"
      // For React, the mouse is still in the card when it is in the menu.
      onMouseLeave={isWeb ? () => setMenuOpen(false) : undefined}
    >
      <Avatar name={author.name} src={author.avatar} size={avatarSize} decorative />
      <header>
        <b>{author.name}</b>
        <span className="memo-comment-time">
          {time}
          {isEdited && ` · ${translate('common.btn.edited')}`}
        </span>
        {!active && !props.obstacle && (
          <CommentActions
            isWeb={isWeb}
            isMenuOpen={isMenuOpen}
            onMenuOpenChange={setMenuOpen}
            liked={liked}
            canResolve={comment.canResolve}
            canEdit={comment.canEdit}
            canDelete={comment.canDelete}
            onLike={() => props.onLike(id)}
            onReply={() => props.onReply(comment)}
            onResolve={() => props.onResolve(id)}
            onEdit={() => props.onActivate(comment)}
            onDelete={() => props.onDelete(id)}
          />
        )}
      </header>
      {quoteText && <blockquote className="memo-comment-quote">{quoteText}</blockquote>}
      {active ? (
        <EditedComment {...props} id={id} content={content} attachments={attachments} />
      ) : (
        <>
          <Clamped maxHeight={props.collapsedMaxHeight} content={comment.content}>
            <CommentRichText read={() => content}>
              <CommentPreview content={content} />
            </CommentRichText>
          </Clamped>
          <CommentAttachmentList attachments={attachments} />
          {likeCount > 0 && (
            <button
              type="button"
              className="memo-comment-likes"
              aria-pressed={liked}
              aria-label={translate('common.like.label')}
              onClick={() => props.onLike(id)}
            >
              <Icon icon={ThumbsUp} size={14} />
              {likeCount}
            </button>
          )}
        </>
      )}
    </article>
  )
}

interface EditedCommentProps extends Pick<CommentCardProps, 'onSend' | 'onCancel' | 'obstacle'> {
  id: string
  content: JSONContent
  attachments: CommentAttachment[]
}

/** The input in place of a comment's text. What was changed there and not sent comes back with it. */
function EditedComment({ id, onSend, onCancel, obstacle, ...stored }: EditedCommentProps) {
  const [{ content, attachments, uploadKey }] = useState<Partial<UnsentComment>>(
    () => commentDrafts.get(id) ?? stored,
  )
  function end() {
    commentDrafts.delete(id)
    onCancel()
  }
  return (
    <CommentInput
      initialContent={content}
      initialAttachments={attachments}
      uploadKey={uploadKey}
      autoFocus
      defaultExpanded
      obstacle={obstacle}
      onDraft={draft => {
        const isChanged =
          !isEqualJson(draft.content, stored.content) || !isEqualJson(draft.attachments, stored.attachments)
        if (isChanged) commentDrafts.keep(id, draft)
        else commentDrafts.delete(id)
      }}
      onClose={onCancel}
      isEdit
      onSend={payload => onSend(id, payload)}
      onSent={end}
      onCancel={end}
    />
  )
}

interface ClampedProps {
  maxHeight?: number
  /** A new content starts collapsed. */
  content: string
  children: React.ReactNode
}

function Clamped({ maxHeight, content, children }: ClampedProps) {
  const translate = useTranslate()
  const box = useRef<HTMLDivElement>(null)
  const [overflows, setOverflows] = useState(false)
  const [expanded, setExpanded] = useState<string | null>(null)
  const isExpanded = expanded === content

  useLayoutEffect(() => {
    const element = box.current!
    if (!maxHeight) return
    const measure = () => setOverflows(element.scrollHeight > maxHeight + 1)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element.firstElementChild ?? element)
    return () => observer.disconnect()
  }, [maxHeight])

  const isLong = maxHeight !== undefined && overflows
  const style = isLong && !isExpanded ? { maxHeight, overflow: 'hidden' } : undefined
  return (
    <>
      <div ref={box} style={style}>
        {children}
      </div>
      {isLong && (
        <Button
          data-size="small"
          data-style="ghost"
          className="memo-comment-more"
          onClick={event => {
            event.stopPropagation()
            setExpanded(isExpanded ? null : content)
          }}
        >
          {translate(isExpanded ? 'memory.show.less' : 'memory.show.more')}
        </Button>
      )}
    </>
  )
}
