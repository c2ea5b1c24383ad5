import type { JSONContent } from '@tiptap/core'
import { create } from 'zustand'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { randomId } from '../../../common/randomId.ts'
import { withoutNulls } from '../../../common/withoutNulls.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { connectionManager } from '../../collab/connection/webSocketConnectionManager.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { onOtherUser } from '../../shell/config/hostConfiguration.ts'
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
import { currentUser } from './currentUser.ts'
import { fetchAllOpenThreads } from './fetchAllOpenThreads.ts'
import { readComment } from './readComments.ts'
import { createReanchorQueue } from './reanchorQueue.ts'
import { refetchOnResume } from './refetchOnResume.ts'
import { applyThreadPushEvent, mergeThreadLikeState } from './threadNotices.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** Tells a memo of what the page of its threads or of a comment has reported. */
    'editor.comment.thread.change': CommentPushEvent
  }
}

/** What somebody has written and sends. */
export interface CommentDraft {
  content: JSONContent | null
  attachments?: CommentAttachment[]
  mentionIds?: string[]
}

/** The open comment threads of the open memo. */
export const useSelectComments = create<{ threads: CommentThread[] }>()(() => ({ threads: [] }))

const queue = createReanchorQueue(isAccepted => {
  // A running load may still bring the old anchors.
  if (!isAccepted || runningLoads) void loadThreads()
})

/** Counts loads and changes. */
let clock = 0
/** When the load began, or the change was made, that is shown. An older answer tells nothing new. */
let shownSince = 0
let runningLoads = 0

/** Loads all open threads of the memo. False when the server gave none. */
export async function loadThreads(): Promise<boolean> {
  const memoId = getCurrentMemoId()
  if (!memoId) return false
  const began = ++clock
  runningLoads++
  const loaded = await fetchAllOpenThreads(memoId).finally(() => runningLoads--)
  if (began < shownSince) return true
  if (!loaded || memoId !== getCurrentMemoId()) return false
  shownSince = began
  const { threads: before } = useSelectComments.getState()
  const threads = mergeThreadLikeState(loaded.map(withPendingAnchor), before, likes.pendingIds())
  // An unchanged thread stays the same object, or each load would draw all cards again.
  const known = new Map(before.map(thread => [thread.id, thread]))
  const keep = (thread: CommentThread) =>
    isEqualJson(known.get(thread.id), thread) ? known.get(thread.id)! : thread
  useSelectComments.setState({ threads: threads.map(keep) })
  return true
}

/** Shows a change that the server has accepted, and that a running load may not know of. */
function changeThreads(change: (threads: CommentThread[]) => CommentThread[]) {
  const { threads } = useSelectComments.getState()
  const changed = change(threads)
  if (changed === threads) return
  useSelectComments.setState({ threads: changed })
  shownSince = ++clock
  if (runningLoads) void loadThreads()
}

/** The server doesn't know the newest anchor yet. */
function withPendingAnchor(thread: CommentThread): CommentThread {
  const update = queue.pendingFor(thread.id)
  return update ? { ...thread, anchor: update.anchor, anchorText: update.anchorText } : thread
}

/** Gives threads new anchors, at once here and soon on the server. */
export function reanchorThreads(updates: readonly AnchorUpdate[]) {
  const anchors = new Map(updates.map(update => [update.threadId, update]))
  const threads = useSelectComments.getState().threads.map(thread => {
    const update = anchors.get(thread.id)
    return update ? { ...thread, anchor: update.anchor, anchorText: update.anchorText } : thread
  })
  useSelectComments.setState({ threads })
  if (!useEditorStore.getState().compatBlocked) queue.add(updates)
}

/** An edit can give many threads new anchors, and the server tells of each. In ms. */
const GATHER = 100

let gathered: Promise<boolean> | undefined

function loadSoon(): Promise<boolean> {
  gathered ??= new Promise(passed => setTimeout(passed, GATHER)).then(() => {
    gathered = undefined
    return loadThreads()
  })
  return gathered
}

function applyNotice(event: CommentPushEvent): Promise<void> {
  return applyThreadPushEvent(event, {
    setThreads: changeThreads,
    getMemoId: getCurrentMemoId,
    // The server lists threads only all together.
    async fetchThread(threadId) {
      await loadSoon()
      return useSelectComments.getState().threads.find(({ id }) => id === threadId)
    },
  })
}

/** Keeps the threads of the open memo current. Returns what ends it. */
export function followThreads(): () => void {
  void loadThreads()
  document.addEventListener('visibilitychange', queue.sendNow)
  const ends = [
    () => document.removeEventListener('visibilitychange', queue.sendNow),
    connectionManager.onNotification(({ type, payload }) => {
      if (type in CommentPushType) void applyNotice({ ...payload, type } as unknown as CommentPushEvent)
    }),
    // The server's notices leave out what this device did: here, another page of the native app.
    hostBus.on('editor.comment.thread.change', event => void applyNotice(event)),
    useEditorStore.subscribe((now, before) => {
      if (now.documentId !== before.documentId) void loadThreads()
      if (!now.connectionState.isConnected || before.connectionState.isConnected) return
      // Notices of the time between are lost.
      void loadThreads()
      queue.sendNow()
    }),
    refetchOnResume(loadThreads, 'selectComment'),
    onOtherUser(() => {
      forgetThreads()
      void loadThreads()
    }),
    likes.end,
    queue.sendNow,
  ]
  return () => {
    for (const end of ends) end()
    forgetThreads()
  }
}

function forgetThreads() {
  shownSince = ++clock
  useSelectComments.setState({ threads: [] })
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
  else {
    const added = readComment({
      ...buildOptimisticComment({ ...comment, threadId }),
      ...withoutNulls(data ?? {}),
    })
    if (added) addComment(threadId, added)
  }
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
  changeThreads(threads =>
    threads.map(thread => {
      if (thread.id !== threadId || thread.comments.some(({ id }) => id === comment.id)) return thread
      const comments = [...thread.comments, comment]
      return { ...thread, comments, commentCount: comments.length }
    }),
  )
}

/** A comment as it is shown until the server's own form arrives: not every answer has all of it. */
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
    author: currentUser(),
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
  changeThreads(threads =>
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
