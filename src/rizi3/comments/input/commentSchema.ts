import { getSchema, type JSONContent } from '@tiptap/core'
import type { Schema } from '@tiptap/pm/model'
import { CommentExtensionKit } from '../../kits/commentKit.ts'

let schema: Schema | undefined

export const commentSchema = (): Schema => (schema ??= getSchema(CommentExtensionKit()))

/** Comment content with the types of the comment schema only: a newer build may have written others. */
export function sanitizeCommentContent(content: JSONContent): JSONContent {
  return sanitize(content, false)[0] ?? content
}

function sanitize(node: JSONContent, isInText: boolean): JSONContent[] {
  const { nodes, marks } = commentSchema()
  if (node.type && !nodes[node.type]) {
    const text = String(node.attrs?.title ?? node.attrs?.name ?? '') || textOf(node)
    if (!text.trim()) return []
    const replacement = { type: 'text', text }
    return [isInText ? replacement : { type: 'paragraph', content: [replacement] }]
  }
  const isTextblock = Boolean(node.type && nodes[node.type].isTextblock)
  return [
    {
      ...node,
      ...(node.marks && { marks: node.marks.filter(({ type }) => marks[type]) }),
      ...(node.content && { content: node.content.flatMap(child => sanitize(child, isTextblock)) }),
    },
  ]
}

/** What a comment reads as without its schema, line by line. */
export function textOf({ type, text, attrs, content = [] }: JSONContent): string {
  if (text) return text
  if (type === 'mention') return `@${attrs?.label ?? ''}`
  const isLine = content.every(child => child.type === 'text' || child.type === 'mention')
  return content.map(textOf).join(isLine ? '' : '\n')
}
