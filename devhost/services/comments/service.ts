import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import {
  type CommentItem,
  type CommentPage,
  CommentPushType,
  type CommentThread,
  type CommentUser,
  DOCUMENT_COMMENT_API,
  DOCUMENT_LIKE_API,
  SELECT_COMMENT_API,
} from '../../../src/rizi3/comments/threads/commentRecords.ts'
import { avatarOf, deviceOf, type Person, personOfToken } from '../../people.ts'
import type { HostService } from '../../service.ts'
import { COLLABORATION_PATH } from '../collaboration/service.ts'

/** A comment as the server keeps it: what depends on the reader is added when it is read. */
interface StoredComment
  extends Omit<CommentItem, 'liked' | 'likeCount' | 'canEdit' | 'canDelete' | 'canResolve'> {
  likedBy: string[]
}

type StoredThread = Omit<
  CommentThread,
  'comments' | 'commentCount' | 'createTime' | 'updateTime' | 'lastReplyTime' | 'canResolve'
> & { comments: StoredComment[] }

interface MemoComments {
  threads: StoredThread[]
  /** Comments on the memo as a whole. */
  comments: StoredComment[]
  likedBy?: CommentUser[]
}

interface CommentRequest {
  memoId: string
  threadId?: string
  commentId: string
  pageCursor?: string
  pageSize?: number
  anchors: { threadId: string; anchor: CommentThread['anchor'] }[]
  [field: string]: unknown
}

type Answer = (request: CommentRequest, user: CommentUser) => unknown

/** The comment server. It tells everybody who has the memo open of each change. */
export const comments: HostService = host => {
  const folder = join(host.storageFolder, 'comments')
  mkdirSync(folder, { recursive: true })
  const memos = new Map<string, MemoComments>()
  const fileOf = (memoId: string) => join(folder, `${encodeURIComponent(memoId)}.json`)

  function open(memoId: string): MemoComments {
    const stored = existsSync(fileOf(memoId)) ? readFileSync(fileOf(memoId), 'utf8') : ''
    const memo = memos.get(memoId) ?? (stored ? JSON.parse(stored) : { threads: [], comments: [] })
    memos.set(memoId, memo)
    return memo
  }

  /** Ids begin with the memo's id. */
  const newId = (memoId: string) => `${memoId}~${randomUUID()}`
  const memoOf = (id: string) => id.slice(0, id.lastIndexOf('~'))

  /** Stores the change and tells of it. The device that made it takes no notice. */
  function changed(
    memoId: string,
    user: CommentUser,
    type?: CommentPushType,
    threadId?: string,
    commentId?: string,
  ) {
    writeFileSync(fileOf(memoId), JSON.stringify(open(memoId)))
    if (!type) return
    const localId = memoId.replace(/^server-/, '')
    const { port } = host.http.address() as AddressInfo
    const address = `http://127.0.0.1:${port}${COLLABORATION_PATH}/${encodeURIComponent(localId)}/notify`
    const notice = { type, payload: { memoId, localId, threadId, commentId, deviceId: deviceOf(user) } }
    void fetch(address, { method: 'POST', body: JSON.stringify(notice) }).catch(() => {})
  }

  function find(commentId: string) {
    const memo = open(memoOf(commentId))
    const thread = memo.threads.find(({ comments }) => comments.some(({ id }) => id === commentId))
    const list = thread?.comments ?? memo.comments
    const comment = list.find(({ id }) => id === commentId)
    return comment && { memo, thread, list, comment }
  }

  function newComment(request: CommentRequest, author: CommentUser): StoredComment {
    const { memoId, content, attachments, mentionedUserIds } = request as unknown as StoredComment
    const now = Date.now()
    return {
      id: newId(memoId),
      memoId,
      author,
      content,
      attachments,
      mentionedUserIds,
      edited: false,
      createTime: now,
      updateTime: now,
      likedBy: [],
    }
  }

  function addToThread(request: CommentRequest, user: CommentUser) {
    const { memoId, anchor, anchorText } = request as unknown as CommentThread
    const { threads } = open(memoId)
    let thread = threads.find(({ id }) => id === request.threadId)
    if (request.threadId && !thread) return undefined
    const isNew = !thread
    if (!thread) {
      const id = newId(memoId)
      thread = {
        id,
        memoId,
        anchor,
        anchorText,
        creator: user,
        resolved: false,
        resolvedBy: null,
        comments: [],
      }
      threads.push(thread)
    }
    const comment = { ...newComment(request, user), threadId: thread.id }
    thread.comments.push(comment)
    const type = isNew ? CommentPushType.THREAD_ADDED : CommentPushType.COMMENT_ADDED
    changed(memoId, user, type, thread.id, comment.id)
    return seenBy(user, comment)
  }

  function update({ commentId, content, attachments, mentionedUserIds }: CommentRequest, user: CommentUser) {
    const found = find(commentId)
    if (!found) return undefined
    Object.assign(found.comment, {
      content,
      attachments,
      mentionedUserIds,
      edited: true,
      updateTime: Date.now(),
    })
    changed(memoOf(commentId), user, CommentPushType.COMMENT_UPDATED, found.thread?.id, commentId)
    return null
  }

  const answers: Record<string, Answer> = {
    [SELECT_COMMENT_API.PAGE]: (request, user) => {
      const open_ = open(request.memoId).threads.filter(({ resolved }) => !resolved)
      return pageOf(open_, request, thread => threadSeenBy(user, thread))
    },
    [SELECT_COMMENT_API.CREATE]: addToThread,
    [SELECT_COMMENT_API.UPDATE]: update,
    [SELECT_COMMENT_API.REANCHOR]: ({ anchors }, user) => {
      for (const { threadId, anchor } of anchors) {
        const thread = open(memoOf(threadId)).threads.find(({ id }) => id === threadId)
        if (!thread) continue
        thread.anchor = anchor
        changed(memoOf(threadId), user, CommentPushType.COMMENT_UPDATED, threadId)
      }
      return null
    },
    [DOCUMENT_COMMENT_API.PAGE]: (request, user) =>
      pageOf(open(request.memoId).comments, request, comment => seenBy(user, comment)),
    [DOCUMENT_COMMENT_API.CREATE]: (request, user) => {
      const comment = newComment(request, user)
      open(request.memoId).comments.push(comment)
      changed(request.memoId, user)
      return seenBy(user, comment)
    },
    [DOCUMENT_COMMENT_API.UPDATE]: update,
    [DOCUMENT_COMMENT_API.GET]: ({ commentId }, user) => {
      const found = find(commentId)
      return found && seenBy(user, found.comment)
    },
    [DOCUMENT_COMMENT_API.DELETE]: ({ commentId }, user) => {
      const found = find(commentId)
      if (!found) return undefined
      const { memo, thread, list, comment } = found
      list.splice(list.indexOf(comment), 1)
      memo.threads = memo.threads.filter(({ comments }) => comments.length)
      changed(memoOf(commentId), user, CommentPushType.COMMENT_DELETED, thread?.id, commentId)
      return null
    },
    [DOCUMENT_COMMENT_API.LIKE]: ({ commentId }, user) => {
      const { userId } = user
      const found = find(commentId)
      if (!found) return undefined
      const { comment, thread } = found
      const isLiked = comment.likedBy.includes(userId)
      comment.likedBy = isLiked ? comment.likedBy.filter(id => id !== userId) : [...comment.likedBy, userId]
      changed(memoOf(commentId), user, CommentPushType.COMMENT_UPDATED, thread?.id, commentId)
      return null
    },
    [DOCUMENT_LIKE_API.SUMMARY]: ({ memoId, topN }, { userId }) => {
      const { likedBy = [] } = open(memoId)
      const liked = likedBy.some(user => user.userId === userId)
      return { memoId, likeCount: likedBy.length, liked, topUsers: likedBy.slice(0, Number(topN)) }
    },
    [DOCUMENT_LIKE_API.TOGGLE]: ({ memoId }, user) => {
      const memo = open(memoId)
      const others = (memo.likedBy ?? []).filter(({ userId }) => userId !== user.userId)
      memo.likedBy = others.length === (memo.likedBy ?? []).length ? [...others, user] : others
      changed(memoId, user)
      return null
    },
    [DOCUMENT_COMMENT_API.RESOLVE]: ({ commentId }, user) => {
      const found = find(commentId)
      if (!found) return undefined
      const { thread, list, comment } = found
      if (thread) Object.assign(thread, { resolved: true, resolvedBy: user })
      else list.splice(list.indexOf(comment), 1)
      changed(memoOf(commentId), user, CommentPushType.THREAD_RESOLVED, thread?.id, commentId)
      return null
    },
  }

  for (const [path, answer] of Object.entries(answers)) {
    host.route(path, async (request, response) => {
      const person = personOfToken((request.headers.authorization ?? '').replace('Bearer ', ''))
      if (!person) return respond(response, { code: 40100, msg: 'token expired', data: null })
      const { searchParams } = new URL(request.url!, 'http://host/')
      const body = request.method === 'POST' ? await json(request) : Object.fromEntries(searchParams)
      const data = answer(body as CommentRequest, userOf(person))
      respond(
        response,
        data === undefined ? { code: 40400, msg: 'not found', data: null } : { code: 0, msg: '', data },
      )
    })
  }
  return () => {}
}

const userOf = (person: Person): CommentUser => ({
  userId: person.userId,
  name: person.name,
  avatar: avatarOf(person),
})

/** Lists that the server writes as `null` where nothing is in them. */
const LEFT_EMPTY = ['attachments', 'mentionedUserIds'] as const

function seenBy({ userId }: CommentUser, { likedBy, ...comment }: StoredComment): CommentItem {
  const isOwn = comment.author.userId === userId
  return {
    ...comment,
    ...Object.fromEntries(LEFT_EMPTY.filter(name => !comment[name]?.length).map(name => [name, null])),
    likeCount: likedBy.length,
    liked: likedBy.includes(userId),
    canEdit: isOwn,
    canDelete: isOwn,
  }
}

function threadSeenBy(user: CommentUser, thread: StoredThread): CommentThread {
  const times = thread.comments.map(({ createTime }) => Number(createTime))
  return {
    ...thread,
    comments: thread.comments.map(comment => seenBy(user, comment)),
    commentCount: thread.comments.length,
    createTime: times[0],
    updateTime: Math.max(...thread.comments.map(({ updateTime }) => Number(updateTime))),
    lastReplyTime: times.at(-1)!,
    canResolve: true,
  }
}

function pageOf<Stored, Item>(
  all: readonly Stored[],
  { pageCursor, pageSize = 20 }: CommentRequest,
  show: (each: Stored) => Item,
): CommentPage<Item> {
  const start = Number(pageCursor ?? 0)
  const end = start + pageSize
  const hasNext = end < all.length
  return {
    content: all.slice(start, end).map(show),
    hasNext,
    ...(hasNext && { pageCursor: String(end) }),
    total: all.length,
  }
}

function respond(response: ServerResponse, answer: object) {
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
}
