import type { JSONContent } from '@tiptap/core'
import type { CommentAttachment } from './commentAttachments.ts'
import { hasCommentContent } from './commentContent.ts'

interface Draft {
  content: JSONContent
  attachments: CommentAttachment[]
}

const drafts = new Map<string, Draft>()

/** What was begun beside the text and not sent, by the id of its thread or new comment. */
export const commentDrafts = {
  get: (id: string) => drafts.get(id),
  has: (id: string) => drafts.has(id),
  delete: (id: string) => void drafts.delete(id),
  /** Forgets an empty draft. */
  keep(id: string, { content, attachments }: Draft) {
    if (hasCommentContent(content) || attachments.length) drafts.set(id, { content, attachments })
    else drafts.delete(id)
  },
}
