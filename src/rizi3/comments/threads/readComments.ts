import { isRecord } from '../../../common/isRecord.ts'
import { type CommentAnchor, isCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import type { CommentItem, CommentThread, CommentUser, StoredAttachment } from './commentRecords.ts'

// Comment records as other clients and servers wrote them. They are checked here, where they arrive: one wrong value
// would otherwise hide all comments, and the faulty one could not be deleted.

/** Null for what has no id, so that nothing could be done with it. */
export function readComment(value: unknown): CommentItem | null {
  if (!isRecord(value) || !textOf(value.id)) return null
  return {
    ...value,
    id: textOf(value.id),
    threadId: textOf(value.threadId) || undefined,
    memoId: textOf(value.memoId),
    author: readUser(value.author),
    content: isRecord(value.content) ? JSON.stringify(value.content) : textOf(value.content),
    mentionedUserIds: listOf(value.mentionedUserIds).map(textOf).filter(Boolean),
    attachments: listOf(value.attachments).flatMap(each => readAttachmentRecord(each) ?? []),
    likeCount: Math.max(0, numberOf(value.likeCount)),
    liked: value.liked === true,
    edited: value.edited === true,
    createTime: timeOf(value.createTime),
    updateTime: timeOf(value.updateTime),
    canEdit: value.canEdit !== false,
    canDelete: value.canDelete !== false,
    canResolve: value.canResolve !== false,
    resolved: value.resolved === true,
    resolvedBy: isRecord(value.resolvedBy) ? readUser(value.resolvedBy) : null,
  }
}

/** Null for what has no id, belongs to no place, or holds no comment: the server deletes a thread with its last one. */
export function readThread(value: unknown): CommentThread | null {
  if (!isRecord(value) || !textOf(value.id)) return null
  const anchor = readAnchor(value.anchor)
  const comments = readComments(value.comments)
  if (!anchor || !comments.length) return null
  return {
    ...value,
    id: textOf(value.id),
    memoId: textOf(value.memoId),
    anchor,
    anchorText: textOf(value.anchorText),
    creator: readUser(value.creator),
    resolved: value.resolved === true,
    resolvedBy: isRecord(value.resolvedBy) ? readUser(value.resolvedBy) : null,
    commentCount: typeof value.commentCount === 'number' ? numberOf(value.commentCount) : comments.length,
    comments,
    createTime: numberOf(value.createTime),
    updateTime: numberOf(value.updateTime),
    lastReplyTime: numberOf(value.lastReplyTime),
    canResolve: value.canResolve !== false,
  }
}

export const readComments = (value: unknown) => listOf(value).flatMap(each => readComment(each) ?? [])
export const readThreads = (value: unknown) => listOf(value).flatMap(each => readThread(each) ?? [])
export const readUsers = (value: unknown) => listOf(value).filter(isRecord).map(readUser)

export function readAttachmentRecord(value: unknown): StoredAttachment | null {
  if (!isRecord(value) || !textOf(value.fileId)) return null
  return {
    fileId: textOf(value.fileId),
    type: textOf(value.type) || 'file',
    name: textOf(value.name),
    url: textOf(value.url),
    ...(typeof value.size === 'number' && { size: numberOf(value.size) }),
  }
}

function readUser(value: unknown): CommentUser {
  const { userId, name, avatar } = isRecord(value) ? value : {}
  return { userId: textOf(userId), name: textOf(name), avatar: textOf(avatar) }
}

function readAnchor(value: unknown): CommentAnchor | null {
  if (!isCommentAnchor(value)) return null
  const { entry, parts, ...anchor } = value
  return {
    ...anchor,
    ...(typeof entry === 'string' && { entry }),
    ...(Array.isArray(parts) && { parts: parts.filter(isCommentAnchor) }),
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

const numberOf = (value: unknown): number => (Number.isFinite(value) ? Number(value) : 0)

/** Text is a label that is shown as it is. */
const timeOf = (value: unknown): number | string => {
  if (typeof value === 'string') return value
  return Number.isNaN(new Date(Number(value ?? Number.NaN)).getTime()) ? '' : Number(value)
}
