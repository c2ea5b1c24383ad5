import {
  type CommentItem,
  type CommentPushEvent,
  CommentPushType,
  type CommentThread,
} from './commentRecords.ts'

interface NoticeOptions {
  setThreads(change: (threads: CommentThread[]) => CommentThread[]): void
  fetchThread(threadId: string): Promise<CommentThread | null | undefined>
  getMemoId(): string
  /** Leaves out threads that the list doesn't hold yet. */
  onlyExisting?: boolean
}

/** Brings a list of threads in line with a change that somebody made. */
export async function applyThreadPushEvent(
  { type, threadId, commentId }: CommentPushEvent,
  { setThreads, fetchThread, getMemoId, onlyExisting = false }: NoticeOptions,
): Promise<void> {
  const remove = () => setThreads(threads => threads.filter(({ id }) => id !== threadId))
  if (type === CommentPushType.THREAD_DELETED || type === CommentPushType.THREAD_RESOLVED) return remove()
  if (type === CommentPushType.COMMENT_DELETED) {
    if (commentId) setThreads(threads => withoutComment(threads, threadId, commentId))
    return
  }
  const thread = await fetchThread(threadId)
  if (!thread || (thread.memoId && thread.memoId !== getMemoId())) return
  if (thread.resolved) return remove()
  setThreads(threads => {
    if (threads.includes(thread)) return threads
    if (threads.some(({ id }) => id === thread.id))
      return threads.map(each => (each.id === thread.id ? thread : each))
    return onlyExisting ? threads : [...threads, thread]
  })
}

function withoutComment(threads: CommentThread[], threadId: string, commentId: string): CommentThread[] {
  return threads
    .map(thread => {
      if (thread.id !== threadId) return thread
      const comments = thread.comments.filter(({ id }) => id !== commentId)
      return { ...thread, comments, commentCount: Math.max(0, thread.commentCount - 1) }
    })
    .filter(({ comments }) => comments.length)
}

/** Threads with the like state that another copy of the list has for these comments. */
export function mergeThreadLikeState(
  threads: CommentThread[],
  source: readonly CommentThread[],
  commentIds: ReadonlySet<string>,
): CommentThread[] {
  if (!commentIds.size) return threads
  return threads.map(thread => {
    const known = source.find(({ id }) => id === thread.id)?.comments ?? []
    const comments = withLikesOf(thread.comments, known, commentIds)
    return comments.every((comment, at) => comment === thread.comments[at]) ? thread : { ...thread, comments }
  })
}

/** The same for one list of comments. */
export function withLikesOf(
  comments: readonly CommentItem[],
  source: readonly CommentItem[],
  commentIds: ReadonlySet<string>,
): CommentItem[] {
  return comments.map(comment => {
    const from = commentIds.has(comment.id) && source.find(({ id }) => id === comment.id)
    if (!from || (from.liked === comment.liked && from.likeCount === comment.likeCount)) return comment
    return { ...comment, liked: from.liked, likeCount: from.likeCount }
  })
}
