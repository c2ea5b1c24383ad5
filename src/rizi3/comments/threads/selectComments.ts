import type { JSONContent } from '@tiptap/core'
import { create } from 'zustand'
import { randomId } from '../../../common/randomId.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { connectionManager } from '../../collab/connection/webSocketConnectionManager.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { requestServer } from '../../shell/services/requestServer.ts'
import type { AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { createLikeToggle } from '../cards/likeToggle.ts'
import { type CommentAttachment, storeAttachment } from './commentAttachments.ts'
import { mentionIdsIn, storeCommentContent } from './commentContent.ts'
import {
  type CommentItem,
  type CommentPushEvent,
  CommentPushType,
  type CommentThread,
  DOCUMENT_COMMENT_API,
  SELECT_COMMENT_API,
} from './commentRecords.ts'
import { fetchAllOpenThreads } from './fetchAllOpenThreads.ts'
import { createReanchorQueue } from './reanchorQueue.ts'
import { refetchOnResume } from './refetchOnResume.ts'
import { applyThreadPushEvent, mergeThreadLikeState } from './threadNotices.ts'

/** What somebody has written and sends. */
export interface CommentDraft {
  content: JSONContent | null
  attachments?: CommentAttachment[]
  mentionIds?: string[]
}

interface SelectComments {
  /** The open threads of the memo. */
  threads: CommentThread[]
  /** Whether the server has told the threads once. */
  isLoaded: boolean
}

/** The comment threads of the open memo. */
export const useSelectComments = create<SelectComments>()(() => ({ threads: [], isLoaded: false }))

const setThreads = (change: (threads: CommentThread[]) => CommentThread[]) =>
  useSelectComments.setState(({ threads }) => ({ threads: change(threads) }))

const queue = createReanchorQueue(isAccepted => {
  // A running load may still bring the old anchors.
  if (!isAccepted || runningLoads) void loadThreads()
})

/** Counts loads and removals, so that an older answer doesn't overwrite what is newer. */
let clock = 0
const removedAt = new Map<string, number>()
let latestLoad = 0
let runningLoads = 0

/** Loads all open threads of the memo. False when the server gave none. */
export async function loadThreads(): Promise<boolean> {
  const memoId = getCurrentMemoId()
  if (!memoId) return false
  const load = ++clock
  latestLoad = load
  runningLoads++
  const threads = await fetchAllOpenThreads(memoId).finally(() => runningLoads--)
  if (load !== latestLoad) return true
  if (!threads || memoId !== getCurrentMemoId()) return false
  const current = threads.filter(({ id }) => !((removedAt.get(id) ?? 0) > load)).map(withPendingAnchor)
  const before = useSelectComments.getState().threads
  useSelectComments.setState({
    threads: mergeThreadLikeState(current, before, likes.pendingIds()),
    isLoaded: true,
  })
  return true
}

/** The server doesn't know the newest anchor yet. */
function withPendingAnchor(thread: CommentThread): CommentThread {
  const update = queue.pendingFor(thread.id)
  return update ? { ...thread, anchor: update.anchor, anchorText: update.anchorText } : thread
}

/** Gives threads new anchors, at once here and soon on the server. */
export function reanchorThreads(updates: readonly AnchorUpdate[]) {
  const anchors = new Map(updates.map(update => [update.threadId, update]))
  setThreads(threads =>
    threads.map(thread => {
      const update = anchors.get(thread.id)
      return update ? { ...thread, anchor: update.anchor, anchorText: update.anchorText } : thread
    }),
  )
  if (!useEditorStore.getState().compatBlocked) queue.add(updates)
}

async function applyNotice(event: CommentPushEvent) {
  const { THREAD_DELETED, THREAD_RESOLVED } = CommentPushType
  if (event.type === THREAD_DELETED || event.type === THREAD_RESOLVED) removedAt.set(event.threadId, ++clock)
  await applyThreadPushEvent(event, {
    setThreads,
    getMemoId: getCurrentMemoId,
    // The server lists threads only all together.
    async fetchThread(threadId) {
      await loadThreads()
      return useSelectComments.getState().threads.find(({ id }) => id === threadId)
    },
  })
}

/** Keeps the threads of the open memo current. Returns what ends it. */
export function followThreads(): () => void {
  void loadThreads()
  const ends = [
    connectionManager.onNotification(({ type, payload }) => {
      if (type in CommentPushType) void applyNotice({ ...payload, type } as unknown as CommentPushEvent)
    }),
    useEditorStore.subscribe((now, before) => {
      if (now.documentId !== before.documentId) void loadThreads()
      if (!now.connectionState.isConnected || before.connectionState.isConnected) return
      // Notices of the time between are lost.
      void loadThreads()
      queue.resume()
    }),
    refetchOnResume(loadThreads, 'selectComment'),
  ]
  return () => {
    for (const end of ends) end()
    latestLoad = ++clock
    queue.clear()
    removedAt.clear()
    useSelectComments.setState({ threads: [], isLoaded: false })
  }
}

/** Begins a thread. False when the server refused; the user is told. */
export function createThread(draft: CommentDraft, anchor: CommentAnchor, anchorText: string) {
  return send({ ...draft, anchor, anchorText })
}

export function replyThread(threadId: string, draft: CommentDraft) {
  return send({ ...draft, threadId })
}

async function send(
  comment: CommentDraft & { threadId?: string; anchor?: CommentAnchor; anchorText?: string },
): Promise<boolean> {
  const { data, code } = await requestServer<Partial<CommentItem> | null>({
    url: SELECT_COMMENT_API.CREATE,
    method: 'POST',
    data: { memoId: getCurrentMemoId(), ...bodyOf(comment), ...placeOf(comment) },
  })
  if (code !== 0) return refuse('memo.comment.send.failed')
  const { threadId = data?.threadId, anchor } = comment
  if (anchor || !threadId) await loadThreads()
  else addComment(threadId, buildOptimisticComment({ ...comment, id: data?.id, threadId }))
  return true
}

const placeOf = ({ threadId, anchor, anchorText }: Parameters<typeof send>[0]) =>
  threadId ? { threadId } : { anchor, anchorText }

/** The fields of a comment as the server takes them. */
export function bodyOf({ content, attachments = [], mentionIds = mentionIdsIn(content) }: CommentDraft) {
  return {
    content: storeCommentContent(content),
    attachments: attachments.map(storeAttachment),
    mentionedUserIds: mentionIds,
  }
}

function refuse(text: 'memo.comment.send.failed' | 'memo.comment.action.failed'): false {
  showHostToast(translate(text), ToastType.ERROR)
  return false
}

function addComment(threadId: string, comment: CommentItem) {
  setThreads(threads =>
    threads.map(thread => {
      if (thread.id !== threadId || thread.comments.some(({ id }) => id === comment.id)) return thread
      const comments = [...thread.comments, comment]
      return { ...thread, comments, commentCount: comments.length }
    }),
  )
}

/** A comment as it is shown until the server's own form arrives. */
export function buildOptimisticComment({
  id = `sc-${randomId()}`,
  threadId,
  ...draft
}: CommentDraft & { id?: string; threadId?: string }): CommentItem {
  const now = Date.now()
  return {
    id,
    threadId,
    memoId: getCurrentMemoId(),
    author: { userId: '', name: '', avatar: '' },
    ...bodyOf(draft),
    likeCount: 0,
    liked: false,
    edited: false,
    createTime: now,
    updateTime: now,
    canEdit: true,
    canDelete: true,
  }
}

export async function updateThreadComment(commentId: string, draft: CommentDraft): Promise<boolean> {
  const change = bodyOf(draft)
  const { code } = await requestServer({
    url: SELECT_COMMENT_API.UPDATE,
    method: 'POST',
    data: { commentId, ...change },
  })
  if (code !== 0) return refuse('memo.comment.send.failed')
  changeComment(commentId, { ...change, edited: true, updateTime: Date.now() })
  return true
}

export async function deleteThreadComment(
  { id: threadId }: CommentThread,
  commentId: string,
): Promise<boolean> {
  const { code } = await requestServer({
    url: DOCUMENT_COMMENT_API.DELETE,
    method: 'POST',
    data: { commentId },
  })
  if (code !== 0) return refuse('memo.comment.action.failed')
  await applyNotice({ type: CommentPushType.COMMENT_DELETED, threadId, commentId })
  return true
}

/** Closes a thread for everybody. The server knows threads by their comments. */
export async function resolveThread({ id: threadId, comments }: CommentThread): Promise<boolean> {
  const { code } = await requestServer({
    url: DOCUMENT_COMMENT_API.RESOLVE,
    method: 'POST',
    data: { commentId: comments[0]?.id, resolved: true },
  })
  if (code !== 0) return refuse('memo.comment.action.failed')
  await applyNotice({ type: CommentPushType.THREAD_RESOLVED, threadId })
  return true
}

const findComment = (id: string) =>
  useSelectComments
    .getState()
    .threads.flatMap(({ comments }) => comments)
    .find(comment => comment.id === id)

const changeComment = (id: string, change: Partial<CommentItem>) =>
  setThreads(threads =>
    threads.map(thread =>
      thread.comments.some(comment => comment.id === id)
        ? {
            ...thread,
            comments: thread.comments.map(each => (each.id === id ? { ...each, ...change } : each)),
          }
        : thread,
    ),
  )

const likes = createLikeToggle({
  getLikeState(id) {
    const comment = findComment(id)
    return comment && { liked: comment.liked, count: comment.likeCount }
  },
  setLikeState: (id, liked, likeCount) => changeComment(id, { liked, likeCount }),
  async requestLike(commentId) {
    const { code } = await requestServer({
      url: DOCUMENT_COMMENT_API.LIKE,
      method: 'POST',
      data: { commentId },
    })
    return code === 0
  },
})

/** Likes a comment in a thread, or takes the like back. */
export const toggleThreadLike = likes.toggle

/** The comment as its card in a thread shows it. */
export function toSelectCommentItem(
  comment: CommentItem,
  { resolved, resolvedBy }: CommentThread,
  canResolve: boolean,
): CommentItem {
  return { ...comment, resolved, resolvedBy, canResolve }
}
