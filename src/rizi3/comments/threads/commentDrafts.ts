import type { JSONContent } from '@tiptap/core'
import { listenToPage } from '../../../common/listenToPage.ts'
import { onUploadResult } from '../../blocks/uploads/hostUploads.ts'
import { onOtherUser } from '../../shell/config/hostConfiguration.ts'
import { type CommentAttachment, uploadResult } from './commentAttachments.ts'
import { hasCommentContent } from './commentContent.ts'
import type { CommentItem } from './commentRecords.ts'

/** A comment that was begun and not sent. */
export interface UnsentComment {
  content: JSONContent
  attachments: readonly CommentAttachment[]
  /** The host reports the uploads of the attachments under it. */
  uploadKey: string
}

const drafts = new Map<string, { draft: UnsentComment; endUploads?(): void }>()

/** What was begun and not sent, by the id of its thread, edited comment, new comment or memo. */
export const commentDrafts = {
  get: (id: string) => drafts.get(id)?.draft,
  has: (id: string) => drafts.has(id),
  delete(id: string) {
    drafts.get(id)?.endUploads?.()
    drafts.delete(id)
  },
  /** Forgets an empty draft. The host goes on uploading its files while no input shows them. */
  keep(id: string, { ...draft }: UnsentComment) {
    commentDrafts.delete(id)
    if (!hasCommentContent(draft.content) && !draft.attachments.length) return
    const isUploading = draft.attachments.some(({ status }) => status === 'uploading')
    const endUploads = isUploading
      ? onUploadResult(draft.uploadKey, notice => {
          draft.attachments = draft.attachments.map(each =>
            each.id === notice.fileId ? { ...each, ...uploadResult(notice) } : each,
          )
        })
      : undefined
    drafts.set(id, { draft, endUploads })
  },
}

// They live as long as the page, and belong to who wrote them.
listenToPage('beforeunload', event => {
  if (drafts.size) event.preventDefault()
})
onOtherUser(() => {
  for (const id of [...drafts.keys()]) commentDrafts.delete(id)
})

/** The comments, and the one that the user is changing although somebody has deleted it, until they cancel that. */
export function withEdited(comments: readonly CommentItem[], edited: CommentItem | null) {
  const isKept = edited && commentDrafts.has(edited.id) && !comments.some(({ id }) => id === edited.id)
  if (!isKept) return comments
  return [...comments, edited].sort((one, other) => Number(one.createTime) - Number(other.createTime))
}
