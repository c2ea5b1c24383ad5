import { getFileKind } from '../../../common/getFileKind.ts'
import { randomId } from '../../../common/randomId.ts'
import { MEDIA_TYPE, requestMediaPreview } from '../../blocks/files/requestMediaPreview.ts'
import { onFileUploadProgress, onUploadResult, requestFileDrop } from '../../blocks/uploads/hostUploads.ts'
import { getContainer } from '../../shell/container.ts'
import { translate } from '../../shell/i18n.ts'
import {
  ATTACHMENT_MAX_FILE_SIZE,
  ATTACHMENT_MAX_FILES,
  attachmentType,
  type GridAttachment,
  isAttachmentFileType,
} from '../core/index.ts'
import type { FileServices } from '../ui/attachments/attachmentField.ts'
import { isNativeHostMode } from './hostMode.ts'

const LONGEST_UPLOAD = 600_000
const isWebAddress = (url: unknown): url is string => typeof url === 'string' && /^https?:/i.test(url)

/** Has the host store and show the files of cells. */
export const hostAttachmentServices: FileServices = {
  maxFiles: ATTACHMENT_MAX_FILES,
  maxFileSize: ATTACHMENT_MAX_FILE_SIZE,

  upload(file, { signal, onProgress }) {
    // The native app uploads through its own panel.
    if (isNativeHostMode()) {
      return Promise.reject(new Error(translate('memo.database.attachment.native.unavailable')))
    }
    if (!getContainer()?.bus) {
      return Promise.reject(new Error(translate('memo.database.attachment.unavailable')))
    }
    const nodeId = `grid-attachment-${randomId()}`
    const fileId = randomId()
    const ending = new AbortController()
    const uploading = new Promise<GridAttachment>((resolve, reject) => {
      const fail = (reason?: string) =>
        reject(new Error(reason || translate('memo.database.attachment.uploadFailed')))
      const ends = [
        onFileUploadProgress(nodeId, notice => {
          if (notice.fileId === fileId && notice.progress !== undefined) onProgress(notice.progress)
        }),
        onUploadResult(nodeId, notice => {
          if (notice.fileId !== fileId) return
          const { status, url, error, type, thumbnailUrl } = notice
          const fileName = notice.fileName || file.name
          const fileSize = notice.fileSize || file.size
          if (status !== 'success' || !isWebAddress(url)) return fail(error)
          const kind = isAttachmentFileType(type) ? type : attachmentType(file.type)
          resolve({ fileId, fileName, fileSize, type: kind, url, ...(thumbnailUrl && { thumbnailUrl }) })
        }),
      ]
      const timer = setTimeout(fail, LONGEST_UPLOAD)
      ending.signal.addEventListener('abort', () => {
        clearTimeout(timer)
        for (const end of ends) end()
      })
      if (signal.aborted) return fail()
      signal.addEventListener('abort', () => fail(), { signal: ending.signal })
      const { maxFileSize } = hostAttachmentServices
      requestFileDrop({ files: [file], fileId, nodeId, source: 'file', maxSize: maxFileSize })
    })
    return uploading.finally(() => ending.abort())
  },

  open: attachment => showThroughHost(attachment, 'preview'),
  download: async attachment => showThroughHost(attachment, 'download'),
}

function showThroughHost(attachment: GridAttachment, action: 'preview' | 'download') {
  const { url, type, fileName, fileId, fileSize, thumbnailUrl } = attachment
  if (!isWebAddress(url)) throw new Error(translate('memo.database.attachment.unavailable'))
  const kind = type === 'File' ? getFileKind(fileName) : (type.toLowerCase() as 'image' | 'video' | 'audio')
  const file = { url, fileName, fileId, type: MEDIA_TYPE[kind], expireTime: 0 }
  const mediaList = [{ ...file, fileSize, thumbnailUrl }]
  // Pictures and films open in the host's viewer.
  const isViewed = action === 'preview' && (type === 'Image' || type === 'Video')
  requestMediaPreview({ ...file, fileType: kind, index: 0, mediaList, ...(!isViewed && { action }) })
}
