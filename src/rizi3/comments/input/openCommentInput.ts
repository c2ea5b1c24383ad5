import type { JSONContent } from '@tiptap/core'
import { randomId } from '../../../common/randomId.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { CommentAttachment } from '../threads/commentAttachments.ts'

/** What the comment belongs to: a thread on a place in the memo. Without it, the memo as a whole. */
export const CommentEditorType = { SELECT: 'select' } as const

/** What the native app opens its comment input for, which is the page of `CommentEditorPage`. */
export interface CommentOpenRequest {
  type: 'create' | 'reply' | 'edit'
  /** The comment that is edited. */
  id: string
  content: JSONContent | null
  attachments: CommentAttachment[]
  hasAttachment: boolean
  /** The upload key of the attachments. */
  nodeId: string
  source?: unknown
  editorType?: 'select'
  threadId?: string
  anchor?: CommentAnchor
  anchorText?: string
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.comment.open.input': CommentOpenRequest
    'editor.comment.close.input': Record<string, never>
  }
  interface ToPage {
    'editor.comment.open.input': CommentOpenRequest | null
    'editor.comment.close.input': Record<string, never>
  }
}

const OPTIONAL = ['source', 'editorType', 'threadId', 'anchor', 'anchorText'] as const

/** Has the native app open its comment input. */
export function openCommentInput(request: Partial<CommentOpenRequest> & Pick<CommentOpenRequest, 'type'>) {
  const { type, id = '', content = null, attachments = [], nodeId } = request
  const given = OPTIONAL.filter(field => request[field]).map(field => [field, request[field]])
  hostBus.emit('editor.comment.open.input', {
    type,
    id,
    content,
    attachments,
    hasAttachment: attachments.length > 0,
    nodeId: nodeId || `comment-att-${randomId()}`,
    ...Object.fromEntries(given),
  })
}
