import type { HostUploadNotice } from '../../blocks/uploads/hostUploads.ts'
import type { StoredAttachment } from './commentRecords.ts'

/** An attachment of a comment that is being written. */
export interface CommentAttachment {
  /** The file id that the host's upload notices carry. */
  id: string
  /** The kind of file, such as "image" or "file". */
  type: string
  name: string
  /** Empty until it is uploaded. */
  url: string
  size?: number
  /** Absent for attachments that were stored before. */
  status?: 'uploading' | 'success' | 'error'
}

/** What an attachment becomes when the host has finished its upload. */
export function uploadResult({
  status,
  url,
  fileType,
  fileName = '',
  fileSize: size,
}: HostUploadNotice): Partial<CommentAttachment> {
  if (status !== 'success' || !url) return { status: 'error' }
  return { type: String(fileType || 'file'), name: fileName, url, size, status: 'success' }
}

export const storeAttachment = ({
  id,
  status: _status,
  ...attachment
}: CommentAttachment): StoredAttachment => ({
  fileId: id,
  ...attachment,
})

export const readAttachment = ({ fileId, ...attachment }: StoredAttachment): CommentAttachment => ({
  id: fileId,
  ...attachment,
})
