import type { CellValue } from './row.ts'

/** One file of an attachment cell. */
export interface GridAttachment {
  /** Unique within its cell. */
  fileId: string
  fileName: string
  /** In bytes. */
  fileSize: number
  type: AttachmentFileType
  url?: string
  thumbnailUrl?: string
}

const ATTACHMENT_FILE_TYPES = ['Image', 'Video', 'Audio', 'File'] as const
export type AttachmentFileType = (typeof ATTACHMENT_FILE_TYPES)[number]

export const ATTACHMENT_MAX_FILES = 50
export const ATTACHMENT_MAX_FILE_SIZE = 100 * 1024 * 1024

export interface CellAddress {
  tableId: string
  rowId: string
  fieldId: string
}

/** What uploads and fetches the files of attachment cells. */
export interface AttachmentServices {
  maxFiles: number
  maxFileSize: number
  /** The text key of the reason why nothing can be added now. */
  unavailableReason?: string
  /** `onProgress` hears percentages. Rejects when the upload fails or is aborted. */
  upload(
    file: File,
    options: CellAddress & { signal: AbortSignal; onProgress: (percent: number) => void },
  ): Promise<Omit<GridAttachment, 'fileSize'> & { fileSize?: number }>
  /** Finds the address under which the file can be shown now. */
  resolve?(attachment: GridAttachment, cell: CellAddress): Promise<string>
  download?(attachment: GridAttachment, cell: CellAddress): Promise<void>
}

/** The files that a cell's raw value names; whatever isn't a file is left out. */
export function attachments(value: CellValue): GridAttachment[] {
  if (!Array.isArray(value)) return []
  const files = new Map<string, GridAttachment>()
  for (const each of value) {
    const file = toAttachment(each)
    if (file && !files.has(file.fileId)) files.set(file.fileId, file)
  }
  return [...files.values()]
}

function toAttachment(value: unknown): GridAttachment | null {
  if (typeof value !== 'object' || value === null) return null
  const { fileId, fileName, fileSize, type, url, thumbnailUrl } = value as Record<string, unknown>
  if (typeof fileId !== 'string' || !fileId || typeof fileName !== 'string') return null
  if (!isAttachmentFileType(type)) return null
  const safeUrl = safeAttachmentUrl(url)
  const safeThumbnailUrl = safeAttachmentUrl(thumbnailUrl)
  return {
    fileId,
    fileName,
    fileSize: typeof fileSize === 'number' && Number.isFinite(fileSize) ? Math.max(fileSize, 0) : 0,
    type,
    ...(safeUrl && { url: safeUrl }),
    ...(safeThumbnailUrl && { thumbnailUrl: safeThumbnailUrl }),
  }
}

/** Whether a value may be written into an attachment cell. */
export function isAttachmentValue(value: CellValue): boolean {
  if (value === undefined || value === null || value === '') return true
  return Array.isArray(value) && attachments(value).length === value.length
}

export function isAttachmentFileType(value: unknown): value is AttachmentFileType {
  return (ATTACHMENT_FILE_TYPES as readonly unknown[]).includes(value)
}

export function attachmentType(mime: string): AttachmentFileType {
  const family = mime.split('/')[0].toLowerCase()
  return ATTACHMENT_FILE_TYPES.find(type => type.toLowerCase() === family) ?? 'File'
}

/** Only addresses on the web and of files picked on this page: others could run code when somebody opens the file. */
export function safeAttachmentUrl(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  try {
    const url = new URL(value)
    return ['https:', 'http:', 'blob:'].includes(url.protocol) ? url.href : undefined
  } catch {
    return undefined
  }
}

/** Files go straight to the server, so attachment cells can't be edited while the page is offline. */
export function attachmentOnline(): boolean {
  return typeof navigator === 'undefined' || navigator.onLine !== false
}
