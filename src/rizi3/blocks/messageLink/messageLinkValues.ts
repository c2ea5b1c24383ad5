import { isRecord } from '../../../common/isRecord.ts'
import type { translate } from '../../shell/i18n.ts'

type Translate = typeof translate

/** Kinds of messages that are shown with the name of their kind. */
export const MESSAGE_PREVIEW_TYPED_KINDS = [
  'video',
  'audio',
  'file',
  'memo',
  'mail',
  'poll',
  'vote',
  'contact',
  'chat-history',
  'sticker',
] as const

const PREVIEW_KINDS = [
  'text',
  'image',
  'image-text',
  'link',
  'message-link',
  ...MESSAGE_PREVIEW_TYPED_KINDS,
] as const

interface MessageLinkSource {
  /** 2 is a talk between two people. */
  taskType?: 2 | 3 | 12
  groupName: string
  parentGroupName: string
  users: { fullName: string }[]
}

export interface MessageLinkPreview {
  id: string
  kind: (typeof PREVIEW_KINDS)[number]
  authorName: string
  avatarUrl: string
  /** In ms since 1970. */
  createTime: number
  text: string
  imageUrl: string
  href: string
  linkId: string
  durationSeconds: number
}

/** The attributes of a message-link card, whatever was stored. */
export interface MessageLinkValues {
  href: string
  linkId: string
  displayMode: 'title' | 'card'
  /** 0 can be opened, 1 access denied, 2 missing. */
  status: 0 | 1 | 2
  msgCount: number
  source: MessageLinkSource
  preview: MessageLinkPreview
}

type Fields = Readonly<Record<string, unknown>>

export function normalizeMessageLinkAttrs(attributes: Fields = {}): MessageLinkValues {
  const status = [1, 2].includes(Number(attributes.status)) ? (Number(attributes.status) as 1 | 2) : 0
  return {
    href: toWebUrl(attributes.href),
    linkId: toText(attributes.linkId),
    displayMode: attributes.displayMode === 'title' ? 'title' : 'card',
    status,
    msgCount: Math.floor(toNonNegativeNumber(attributes.msgCount)),
    source: toSource(status ? {} : toFields(attributes.source)),
    preview: toPreview(status ? {} : toFields(attributes.preview)),
  }
}

function toSource({ taskType, groupName, parentGroupName, users }: Fields): MessageLinkSource {
  const type = [2, 3, 12].find(known => known === Number(taskType)) as MessageLinkSource['taskType']
  return {
    ...(type && { taskType: type }),
    groupName: toText(groupName),
    parentGroupName: toText(parentGroupName),
    users: (Array.isArray(users) ? users : []).map(user => ({ fullName: toText(toFields(user).fullName) })),
  }
}

function toPreview(fields: Fields): MessageLinkPreview {
  return {
    id: toText(fields.id),
    kind: PREVIEW_KINDS.find(kind => kind === fields.kind) ?? 'text',
    authorName: toText(fields.authorName),
    avatarUrl: toWebUrl(fields.avatarUrl),
    createTime: toNonNegativeNumber(fields.createTime),
    text: toText(fields.text),
    imageUrl: toWebUrl(fields.imageUrl),
    href: toWebUrl(fields.href),
    linkId: toText(fields.linkId),
    durationSeconds: toNonNegativeNumber(fields.durationSeconds),
  }
}

/** HTML carries records as JSON. */
function toFields(value: unknown): Fields {
  if (typeof value === 'string') {
    try {
      return toFields(JSON.parse(value) ?? {})
    } catch {
      return {}
    }
  }
  return isRecord(value) ? value : {}
}

export function toText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function toNonNegativeNumber(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) ? Math.max(0, number) : 0
}

/** An address of the web, or nothing. */
export function toWebUrl(value: unknown): string {
  const text = toText(value).trim()
  try {
    return ['http:', 'https:'].includes(new URL(text).protocol) ? text : ''
  } catch {
    return ''
  }
}

/** Where the messages come from, or why they can't be seen. */
export function messageLinkLabel({ status, msgCount, source }: MessageLinkValues, text: Translate): string {
  if (status === 1) return text('memo.message.link.denied')
  if (status === 2) return text('memo.message.link.missing')
  const [a = '', b = ''] = source.users.map(user => user.fullName).filter(Boolean)
  const both = b ? text('memo.message.link.participants', { a, b }) : a
  return text('memo.message.link.source', {
    count: msgCount,
    name: source.taskType === 2 ? both : source.groupName,
  })
}

/** What a message is, in a line. */
export function messageLinkTypeLabel(
  { kind, text: words, durationSeconds }: MessageLinkPreview,
  text: Translate,
): string {
  if (!MESSAGE_PREVIEW_TYPED_KINDS.some(typed => typed === kind)) return words
  const name = text('memo.message.link.type', { kind: kind === 'chat-history' ? 'history' : kind })
  const seconds = Math.floor(durationSeconds)
  const detail =
    kind === 'audio' || kind === 'video'
      ? `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
      : words
  return detail ? `${name} ${detail}` : name
}

export function formatMessageTime(time: number, locale = 'en'): string {
  const date = new Date(time)
  if (!time || Number.isNaN(date.getTime())) return ''
  return date.toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit' })
}
