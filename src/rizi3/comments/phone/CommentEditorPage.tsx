import type { Editor, JSONContent } from '@tiptap/core'
import { useLayoutEffect, useRef, useState } from 'react'
import { contentAs, toContentFormat, whenFormatIsReady } from '../../editing/content/contentAs.ts'
import { HostHeightPage } from '../../editing/view/HostHeightPage.tsx'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { ToPage } from '../../shell/bus/hostEvents.ts'
import { onOtherUser } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import type { HostErrorCode } from '../../shell/editorHostError.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { requestServer } from '../../shell/services/requestServer.ts'
import { insertHostMention } from '../../tools/mentions/insertHostMention.ts'
import { CommentInput, type CommentSendPayload } from '../input/CommentInput.tsx'
import { sanitizeCommentContent } from '../input/commentSchema.ts'
import { CommentEditorType, type CommentOpenRequest } from '../input/openCommentInput.ts'
import { hasCommentContent, mergeReplyPrefix, parseCommentContent } from '../threads/commentContent.ts'
import {
  type CommentItem,
  type CommentPushEvent,
  CommentPushType,
  DOCUMENT_COMMENT_API,
  SELECT_COMMENT_API,
} from '../threads/commentRecords.ts'
import { fetchAllOpenThreads } from '../threads/fetchAllOpenThreads.ts'
import { bodyOf } from '../threads/selectComments.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.comment.has.attachment': { hasAttachment: boolean }
    /** The comment was sent: the host closes its input. */
    'editor.comment.editor.cancel': Partial<CommentItem>
    'editor.comment.thread.change': CommentPushEvent
  }
  interface ToPage {
    'editor.comment.content.set': { content?: JSONContent | string }
  }
}

/** The page that the native app opens to write a comment. The host says which one. */
export default function CommentEditorPage() {
  const translate = useTranslate()
  const [{ request, generation }, setOpened] = useState<{
    request: CommentOpenRequest | null
    generation: number
  }>({ request: null, generation: 0 })
  const editor = useRef<Editor>(null)
  /** The text of an unfinished comment on the memo, which survives other requests. */
  const draft = useRef<JSONContent | null>(null)
  /** Comments on text that couldn't be sent, and whose input the host had closed by then. */
  const unsent = useRef(new Map<string, JSONContent>())
  /** The generation that is being sent: its text is no draft unless that fails. */
  const sending = useRef<number | null>(null)
  const current = useRef({ request, generation })
  current.current = { request, generation }

  // Before the page reports its height: the host may answer that with the first request.
  useLayoutEffect(() => {
    const ends = [
      hostBus.on('editor.comment.open.input', next => {
        const { request, generation } = current.current
        if (keepsDraft(request)) {
          const content = sending.current === generation ? null : editor.current?.getJSON()
          draft.current = content && hasCommentContent(content) ? content : null
        }
        setOpened(({ generation }) => ({ request: next?.type ? next : null, generation: generation + 1 }))
      }),
      hostBus.on('editor.comment.content.set', ({ content }) => {
        // HTML, or a document as it is or as stored comments have it.
        const isStored = typeof content === 'string' && content.startsWith('{')
        const given = isStored ? parseCommentContent(content) : (content ?? '')
        editor.current?.commands.setContent(typeof given === 'object' ? sanitizeCommentContent(given) : given)
      }),
      // The list of people that opens in the text is not for the native app.
      hostBus.on('toolbar.command.atomic', ({ commandId, payload }) => {
        if (commandId === 'editor.insert.mention' && editor.current)
          insertHostMention(editor.current, payload)
      }),
      hostBus.on('editor.content.get.request', (question, messageId) =>
        whenFormatIsReady(toContentFormat(question?.format), () =>
          hostBus.emit('editor.content.get.response', {
            requestId: question?.requestId ?? messageId,
            ...contentForHost(editor.current, question ?? {}),
          }),
        ),
      ),
      onOtherUser(() => {
        draft.current = null
        unsent.current.clear()
        setOpened(({ generation }) => ({ request: null, generation: generation + 1 }))
      }),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [])

  /** What the server answered to the comment on the memo that was sent last. */
  const added = useRef<Partial<CommentItem>>({})

  async function send(payload: CommentSendPayload) {
    sending.current = generation
    const isLost = await isGone(request)
    const { code, data } = isLost ? { code: -1, data: null } : await sendComment(request, payload)
    if (sending.current === generation) sending.current = null
    // The host may have opened the next comment meanwhile.
    const isLast = current.current.generation === generation
    if (code !== 0) {
      if (!isLast && keepsDraft(request)) draft.current ??= payload.content
      if (!isLast && isSelect(request)) unsent.current.set(placeOf(request), payload.content)
      const reason = translate(isLost ? 'memo.comment.gone' : 'memo.comment.send.failed')
      showHostToast(reason, ToastType.ERROR)
      return false
    }
    if (isLast && keepsDraft(request)) draft.current = null
    unsent.current.delete(placeOf(request))
    if (isSelect(request)) announce(request, data)
    added.current = isSelect(request) ? {} : (data ?? {})
    if (!isLast && !isSelect(request)) hostBus.emit('editor.comment.editor.cancel', added.current)
    return isLast
  }

  function close() {
    setOpened({ request: null, generation: generation + 1 })
    hostBus.emit('editor.comment.editor.cancel', added.current)
  }

  return (
    <HostHeightPage className="memo-comment-page" deps={[generation]}>
      {({ scheduleReport }) => (
        <CommentInput
          key={generation}
          initialContent={unsent.current.get(placeOf(request)) ?? initialContent(request, draft.current)}
          initialAttachments={request?.attachments}
          uploadKey={request?.nodeId}
          defaultExpanded
          fillHeight
          editorRef={editor}
          isEdit={Boolean(request?.id)}
          onSend={send}
          onSent={close}
          onEditorReady={scheduleReport}
          onContentChange={scheduleReport}
          onAttachmentChange={hasAttachment =>
            hostBus.emit('editor.comment.has.attachment', { hasAttachment })
          }
        />
      )}
    </HostHeightPage>
  )
}

const isSelect = (request: CommentOpenRequest | null) => request?.editorType === CommentEditorType.SELECT

/** What a comment on text belongs to or changes. */
const placeOf = (request: CommentOpenRequest | null) =>
  JSON.stringify([request?.id || null, request?.threadId, request?.anchor])

const keepsDraft = (request: CommentOpenRequest | null) =>
  request !== null && !isSelect(request) && request.type !== 'edit'

function initialContent(request: CommentOpenRequest | null, draft: JSONContent | null): JSONContent | null {
  if (!request) return null
  if (request.type === 'edit') return request.content
  if (isSelect(request)) return request.type === 'reply' ? request.content : null
  return request.type === 'reply' ? mergeReplyPrefix(draft, request.content) : draft
}

/** Whether somebody has resolved or deleted what is answered or changed: nobody would see it. */
async function isGone(request: CommentOpenRequest | null): Promise<boolean> {
  if (!isSelect(request) || !request?.threadId) return false
  const threads = await fetchAllOpenThreads(getCurrentMemoId())
  const thread = threads?.find(({ id }) => id === request.threadId)
  return threads !== null && !(request.id ? thread?.comments.some(({ id }) => id === request.id) : thread)
}

function sendComment(request: CommentOpenRequest | null, payload: CommentSendPayload) {
  const { id: commentId, threadId, anchor, anchorText } = request ?? {}
  const api = isSelect(request) ? SELECT_COMMENT_API : DOCUMENT_COMMENT_API
  const place = isSelect(request) ? { threadId, anchor, anchorText } : {}
  return requestServer<Partial<CommentItem> | null>({
    url: commentId ? api.UPDATE : api.CREATE,
    method: 'POST',
    data: {
      ...(commentId ? { commentId } : { memoId: getCurrentMemoId(), ...place }),
      ...bodyOf(payload),
    },
  })
}

function announce(request: CommentOpenRequest | null, data: Partial<CommentItem> | null) {
  const threadId = request?.threadId || data?.threadId
  if (!threadId) return
  const { COMMENT_UPDATED, COMMENT_ADDED, THREAD_ADDED } = CommentPushType
  const type = request?.id ? COMMENT_UPDATED : request?.threadId ? COMMENT_ADDED : THREAD_ADDED
  hostBus.emit('editor.comment.thread.change', { type, threadId, commentId: request?.id || data?.id })
}

function contentForHost(editor: Editor | null, question: ToPage['editor.content.get.request']) {
  const format = toContentFormat(question.format)
  const selectionOnly = Boolean(question.selectionOnly)
  const refuse = (errorCode: HostErrorCode, reason: string) => ({
    format,
    selectionOnly,
    content: '',
    errorCode,
    error: `${errorCode}: ${reason}`,
  })
  if (!editor) return refuse('E_EDITOR_NOT_READY', '评论编辑器未就绪')
  const { selection, doc } = editor.state
  if (selectionOnly && selection.empty) return refuse('E_EMPTY_SELECTION', '选区为空')
  const part = selectionOnly ? doc.cut(selection.from, selection.to) : doc
  return { format, selectionOnly, content: contentAs(editor, format, part) }
}
