import { useEffect, useRef, useState } from 'react'
import { randomId } from '../../../common/randomId.ts'
import {
  onFileUploadProgress,
  onFileUploadStart,
  onUploadResult,
  requestFileDrop,
  requestFileSelect,
} from '../../blocks/uploads/hostUploads.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { type CommentAttachment, uploadResult } from '../threads/commentAttachments.ts'

export const MAX_COMMENT_ATTACHMENTS = 9

interface AttachmentRequest {
  fileId: string
  /** The upload key. */
  nodeId: string
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.comment.attachment.retry': AttachmentRequest
    'editor.comment.attachment.cancel': AttachmentRequest
  }
}

/** The attachments of one comment input. The host uploads them and reports under the upload key. */
export function useCommentAttachments(initial: readonly CommentAttachment[] = [], givenKey?: string) {
  const [uploadKey] = useState(() => givenKey || `comment-att-${randomId()}`)
  const [attachments, setAttachments] = useState(initial)
  const cancelled = useRef(new Set<string>())
  const freePlaces = Math.max(0, MAX_COMMENT_ATTACHMENTS - attachments.length)

  useEffect(() => {
    function patch(id: string, change: Partial<CommentAttachment>, isOnlyNew = false) {
      if (cancelled.current.has(id)) return
      setAttachments(all => {
        if (all.some(each => each.id === id))
          return isOnlyNew ? all : all.map(each => (each.id === id ? { ...each, ...change } : each))
        if (all.length >= MAX_COMMENT_ATTACHMENTS) return all
        return [...all, { id, type: 'file', name: '', url: '', ...change }]
      })
    }
    const ends = [
      onFileUploadStart(uploadKey, ({ fileId, fileName = '' }) =>
        patch(fileId, { status: 'uploading', name: fileName }),
      ),
      onFileUploadProgress(uploadKey, ({ fileId }) => patch(fileId, { status: 'uploading' }, true)),
      onUploadResult(uploadKey, notice => {
        // The user has closed the host's choice of files.
        if (notice.status !== 'cancelled') patch(notice.fileId, uploadResult(notice))
      }),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [uploadKey])

  const without = (id: string) => setAttachments(all => all.filter(each => each.id !== id))

  return {
    uploadKey,
    attachments,
    canAddMore: freePlaces > 0,
    pickFiles() {
      if (freePlaces) requestFileSelect({ nodeId: uploadKey, multiple: true, limit: freePlaces })
    },
    dropFiles(files: readonly File[]) {
      if (freePlaces)
        requestFileDrop({ files: files.slice(0, freePlaces), nodeId: uploadKey, source: 'file' })
    },
    removeAttachment: without,
    retryAttachment(id: string) {
      cancelled.current.delete(id)
      setAttachments(all => all.map(each => (each.id === id ? { ...each, status: 'uploading' } : each)))
      hostBus.emit('editor.comment.attachment.retry', { fileId: id, nodeId: uploadKey })
    },
    cancelAttachment(id: string) {
      cancelled.current.add(id)
      hostBus.emit('editor.comment.attachment.cancel', { fileId: id, nodeId: uploadKey })
      without(id)
    },
  }
}
