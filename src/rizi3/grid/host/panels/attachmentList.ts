import { isRecord } from '../../../../common/isRecord.ts'
import {
  ATTACHMENT_MAX_FILE_SIZE,
  ATTACHMENT_MAX_FILES,
  type GridAttachment,
  isAttachmentFileType,
  safeAttachmentUrl,
  t,
} from '../../core/index.ts'
import { GridBridgeError } from './panelSessions.ts'

export const ATTACHMENT_LIMITS = { maxFiles: ATTACHMENT_MAX_FILES, maxFileSize: ATTACHMENT_MAX_FILE_SIZE }

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const isWebUrl = (value: unknown): value is string =>
  isText(value) && /^https?:\/\//i.test(value) && safeAttachmentUrl(value) !== undefined

/**
 * The files that a host wants in a cell, without anything else that it sent along. With `deduplicate` the list is the
 * cell's whole content, which may be empty and name a file twice.
 */
export function validateAttachmentList(
  list: unknown,
  limits: { maxFiles: number; maxFileSize: number },
  deduplicate = false,
  text: (key: string, values?: Record<string, unknown>) => string = t,
): GridAttachment[] {
  if (!Array.isArray(list) || (!deduplicate && !list.length)) throw new GridBridgeError('INVALID_PAYLOAD')
  if (!deduplicate) checkCount(list.length, limits.maxFiles, text)
  const files = list.map(entry => readFile(entry, limits.maxFileSize, text))
  if (!deduplicate) return files
  const ids = files.map(file => file.fileId)
  const unique = files.filter((file, place) => ids.indexOf(file.fileId) === place)
  checkCount(unique.length, limits.maxFiles, text)
  return unique
}

export function checkCount(
  count: number,
  maxFiles: number,
  text: (key: string, values?: Record<string, unknown>) => string = t,
) {
  if (count <= maxFiles) return
  throw new GridBridgeError(
    'ATTACHMENT_LIMIT_EXCEEDED',
    text('memo.database.attachment.limit', { count: maxFiles }),
  )
}

function readFile(
  entry: unknown,
  maxFileSize: number,
  text: (key: string, values?: Record<string, unknown>) => string,
): GridAttachment {
  const { fileId, fileName, fileSize, type, url, thumbnailUrl } = isRecord(entry) ? entry : {}
  const hasThumbnail = thumbnailUrl !== undefined && thumbnailUrl !== null && thumbnailUrl !== ''
  const isSize = Number.isSafeInteger(fileSize) && Number(fileSize) >= 0
  if (
    !isText(fileId) ||
    !isText(fileName) ||
    !isSize ||
    !isAttachmentFileType(type) ||
    !isWebUrl(url) ||
    (hasThumbnail && !isWebUrl(thumbnailUrl))
  ) {
    throw new GridBridgeError('INVALID_PAYLOAD')
  }
  if (Number(fileSize) > maxFileSize) {
    const size = Math.round(maxFileSize / 1024 ** 2)
    throw new GridBridgeError('FILE_TOO_LARGE', text('memo.database.attachment.size', { size }))
  }
  return {
    fileId,
    fileName,
    fileSize: Number(fileSize),
    type,
    url,
    ...(hasThumbnail && { thumbnailUrl: String(thumbnailUrl) }),
  }
}
