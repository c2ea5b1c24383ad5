import type { JSONContent } from '@tiptap/core'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { isRecord } from '../../../common/isRecord.ts'

export const EMPTY_COMMENT: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

const CAN_BE_EMPTY = [
  'doc',
  'paragraph',
  'hardBreak',
  'heading',
  'blockquote',
  'listItem',
  'taskItem',
  'codeBlock',
]

/** Whether there is anything in a comment but empty lines and blanks. */
export function hasCommentContent(content: JSONContent | null | undefined): boolean {
  if (!content) return false
  if (content.type === 'text') return Boolean(content.text?.trim())
  if (content.content?.length) return content.content.some(hasCommentContent)
  return !CAN_BE_EMPTY.includes(content.type ?? '')
}

/** The ids of all users mentioned in a comment, each once. */
export function mentionIdsIn(content: JSONContent | null | undefined): string[] {
  const ids = new Set<string>()
  const collect = ({ type, attrs, content = [] }: JSONContent) => {
    if (type === 'mention' && attrs?.id) ids.add(String(attrs.id))
    content.forEach(collect)
  }
  if (content) collect(content)
  return [...ids]
}

/** The stored form of a comment's document; empty without content. */
export function storeCommentContent(content: JSONContent | null | undefined): string {
  return hasCommentContent(content) ? JSON.stringify(content) : ''
}

/** The document of a stored comment. Text that is no document becomes one paragraph. */
export function parseCommentContent(stored: string): JSONContent {
  if (!stored) return EMPTY_COMMENT
  try {
    const content: unknown = JSON.parse(stored)
    if (isRecord(content) && content.type === 'doc') return readNode(content)!
  } catch {
    // Not JSON, or nested too deeply to be drawn.
  }
  return {
    type: 'doc',
    content: [{ type: 'paragraph', content: [{ type: 'text', text: stored }] }],
  }
}

/** A node with fields of the right kinds only. Null for what is none. */
function readNode(value: unknown): JSONContent | null {
  if (!isRecord(value) || typeof value.type !== 'string') return null
  const { type, attrs, marks, content, text } = value
  if (type === 'text' && (typeof text !== 'string' || !text)) return null
  const nodesIn = (list: unknown[]) => list.flatMap(each => readNode(each) ?? [])
  return {
    type,
    ...(isRecord(attrs) && { attrs }),
    ...(Array.isArray(marks) && { marks: nodesIn(marks) as JSONContent['marks'] }),
    ...(Array.isArray(content) && { content: nodesIn(content) }),
    ...(typeof text === 'string' && { text }),
  }
}

/** A kept draft that begins with what the reply begins with, usually a mention. */
export function mergeReplyPrefix(
  draft: JSONContent | null,
  prefilled: JSONContent | null,
): JSONContent | null {
  if (!draft || !hasCommentContent(draft)) return prefilled
  const prefix = (prefilled?.content ?? []).flatMap(({ content = [] }) => content)
  if (!prefix.length) return draft
  const [first, ...rest] = draft.content ?? []
  if (first?.type !== 'paragraph')
    return { ...draft, content: [{ type: 'paragraph', content: prefix }, ...(draft.content ?? [])] }
  if (isSameInline(first.content?.[0], prefix[0])) return draft
  return { ...draft, content: [{ ...first, content: [...prefix, ...(first.content ?? [])] }, ...rest] }
}

/** An editor adds attributes to a mention, and its name may have changed: type and id say whom it means. */
function isSameInline(one: JSONContent | undefined, other: JSONContent): boolean {
  const id = other.attrs?.id
  return id === undefined ? isEqualJson(one, other) : one?.type === other.type && one?.attrs?.id === id
}
