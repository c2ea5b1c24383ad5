import { useEffect, useLayoutEffect, useState } from 'react'
import { HostHeightPage } from '../../editing/view/HostHeightPage.tsx'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { CommentCard } from '../cards/CommentCard.tsx'
import { CommentEditorType, openCommentInput } from '../input/openCommentInput.ts'
import { readAttachment } from '../threads/commentAttachments.ts'
import { parseCommentContent } from '../threads/commentContent.ts'
import { CommentPushType, type CommentThread } from '../threads/commentRecords.ts'
import { readThreads } from '../threads/readComments.ts'
import {
  deleteThreadComment,
  resolveThread,
  toggleThreadLike,
  toSelectCommentItem,
  useSelectComments,
} from '../threads/selectComments.ts'

/** The page of the native app's thread list. The memo's page says which threads it shows. */
export default function SelectCommentPage() {
  const { threads } = useSelectComments()
  const [focusedId, setFocusedId] = useState<string>()
  // Before the page reports its height: the host may answer that with the list.
  useLayoutEffect(
    () =>
      hostBus.on('editor.select.comment.list', list => {
        useSelectComments.setState({ threads: readThreads(list?.threads) })
        setFocusedId(list?.focusedId)
      }),
    [],
  )
  useEffect(() => {
    if (focusedId) document.getElementById(focusedId)?.scrollIntoView({ block: 'center' })
  }, [focusedId])
  return (
    <HostHeightPage className="memo-comment-list" deps={[threads]}>
      {threads.map(thread => (
        <section key={thread.id} id={thread.id}>
          {thread.comments.map((comment, at) => (
            <Comment key={comment.id} thread={thread} at={at} />
          ))}
        </section>
      ))}
    </HostHeightPage>
  )
}

function Comment({ thread, at }: { thread: CommentThread; at: number }) {
  const comment = thread.comments[at]
  const { id: threadId } = thread
  const request = { editorType: CommentEditorType.SELECT, threadId }
  /** The memo is another page of the same device, which the server doesn't tell. */
  const announce = (type: CommentPushType, commentId?: string) => (isDone: boolean) => {
    if (isDone) hostBus.emit('editor.comment.thread.change', { type, threadId, commentId })
  }
  return (
    <CommentCard
      comment={toSelectCommentItem(comment, thread, at === 0 && thread.canResolve)}
      quoteText={at === 0 ? thread.anchorText : undefined}
      onReply={() => openCommentInput({ ...request, type: 'reply' })}
      onActivate={({ id, content, attachments }) =>
        openCommentInput({
          ...request,
          type: 'edit',
          id,
          content: parseCommentContent(content),
          attachments: attachments.map(readAttachment),
        })
      }
      onLike={toggleThreadLike}
      onResolve={() => void resolveThread(thread).then(announce(CommentPushType.THREAD_RESOLVED))}
      onDelete={id =>
        void deleteThreadComment(thread, id).then(announce(CommentPushType.COMMENT_DELETED, id))
      }
      onCancel={() => {}}
      onSend={async () => false}
    />
  )
}
