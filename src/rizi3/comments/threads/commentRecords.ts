import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'

export interface CommentUser {
  userId: string
  name: string
  /** An image address. */
  avatar: string
}

/** The server's form of an attachment. */
export interface StoredAttachment {
  fileId: string
  type: string
  name: string
  url: string
  size?: number
}

export interface CommentItem {
  id: string
  threadId?: string
  memoId: string
  author: CommentUser
  /** The comment's document as JSON text; empty when the comment has no content. */
  content: string
  mentionedUserIds: string[]
  attachments: StoredAttachment[]
  likeCount: number
  /** Whether the current user likes it. */
  liked: boolean
  edited: boolean
  /** Milliseconds since the epoch, or a label to show as it is. */
  createTime: number | string
  updateTime: number | string
  /** A missing permission counts as given. */
  canEdit?: boolean
  canDelete?: boolean
  canResolve?: boolean
  resolved?: boolean
  resolvedBy?: CommentUser | null
}

/** Comments on one place of a memo. */
export interface CommentThread {
  id: string
  memoId: string
  anchor: CommentAnchor
  /** The quote of the anchor. */
  anchorText: string
  creator: CommentUser
  resolved: boolean
  resolvedBy: CommentUser | null
  commentCount: number
  /** In the order in which they were written. */
  comments: CommentItem[]
  createTime: number
  updateTime: number
  lastReplyTime: number
  canResolve: boolean
}

/** One page of a list on the server. */
export interface CommentPage<Item> {
  content: Item[]
  hasNext: boolean
  pageCursor?: string | null
  total?: number
}

export const CommentPushType = {
  THREAD_ADDED: 'THREAD_ADDED',
  THREAD_DELETED: 'THREAD_DELETED',
  THREAD_RESOLVED: 'THREAD_RESOLVED',
  COMMENT_ADDED: 'COMMENT_ADDED',
  COMMENT_UPDATED: 'COMMENT_UPDATED',
  COMMENT_DELETED: 'COMMENT_DELETED',
} as const
export type CommentPushType = (typeof CommentPushType)[keyof typeof CommentPushType]

/** Tells that somebody changed a thread. */
export interface CommentPushEvent {
  type: CommentPushType
  threadId: string
  commentId?: string
}

export const DOCUMENT_COMMENT_API = {
  PAGE: '/memo/comment/page',
  CREATE: '/memo/comment/create',
  UPDATE: '/memo/comment/update',
  GET: '/memo/comment/get',
  DELETE: '/memo/comment/delete',
  LIKE: '/memo/comment/like',
  RESOLVE: '/memo/comment/resolve',
} as const

export const SELECT_COMMENT_API = {
  PAGE: '/memo/select-comment/page',
  CREATE: '/memo/select-comment/create',
  UPDATE: '/memo/select-comment/update',
  REANCHOR: '/memo/select-comment/reanchor',
} as const

export const DOCUMENT_LIKE_API = {
  SUMMARY: '/memo/like/summary',
  TOGGLE: '/memo/like/toggle',
} as const

/** Who likes the memo as a whole. */
export interface DocumentLikeSummary {
  memoId: string
  likeCount: number
  liked: boolean
  /** The first ones, as many as were asked for. */
  topUsers: CommentUser[]
}
