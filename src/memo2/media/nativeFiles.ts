import { formatMemoFileSize } from './fileSize.ts'

/** A file that the app hands over to be put into the memo. */
export interface MemoNativeFile {
  fileType: MemoFileType
  fileId?: string
  url?: string
  thumbnailUrl?: string
  fileName?: string
  localId?: string
  size?: number | string
  /** The kind of file as the app names it. */
  type?: string
  taskType?: number
  /** The same for a media piece in every version of the memo. */
  taskgroupid?: string
  expireTime?: number
  width?: number
  height?: number
  contenteditable?: string
}

export const MemoFileType = { image: 2, video: 3, audio: 4, file: 5 } as const
export type MemoFileType = (typeof MemoFileType)[keyof typeof MemoFileType]

/** What a media piece keeps of itself, by the names of the attributes that show it. */
export type MediaValue = Record<string, string | number | undefined>

/** What the memo keeps of a file. */
export function toMediaBlotAttributes(file: MemoNativeFile): MediaValue {
  return {
    'data-type': file.fileType,
    'data-upload-file-type': 'file',
    'data-width': file.width,
    id: file.fileId,
    src: file.url,
    'data-src': file.url,
    thumbnailUrl: file.thumbnailUrl ?? '',
    taskgroupid: file.taskgroupid,
    contenteditable: file.contenteditable ?? 'false',
    'data-id': file.fileId,
    'data-name': file.fileName,
    'data-localid': file.localId,
    'data-filesize': file.size,
    'data-tasktype': file.taskType,
    'data-filetype': file.fileType,
    'data-expiretime': file.expireTime,
    width: file.width,
    height: file.height,
  }
}

/** What a file card keeps besides: its icon and its line of information. */
export function toFileCardAttributes(file: MemoNativeFile): MediaValue {
  const { size = 0, type = '' } = file
  return {
    ...toMediaBlotAttributes(file),
    'file-img-class': `file-img ${iconClassOf(type)}`,
    'file-block-class': 'file-block',
    'file-download-btn-class': 'file-download-btn',
    fileInfo: [formatMemoFileSize(size), type].filter(Boolean).join(' · '),
  }
}

const ICONS: readonly [pattern: RegExp, icon: string][] = [
  [/pdf/i, 'h5-image-pdf'],
  [/xls|csv|excel|sheet/i, 'h5-image-excel'],
  [/doc|word/i, 'h5-image-word'],
  [/ppt|powerpoint|presentation/i, 'h5-image-ppt'],
  [/zip|rar|7z|tar/i, 'h5-image-zip'],
  [/image|png|jpe?g|gif|webp|heic/i, 'h5-image-image'],
  [/video|mp4|mov|avi/i, 'h5-image-video'],
  [/te?xt|md$/i, 'h5-image-txt'],
]

function iconClassOf(type: string): string {
  return ICONS.find(([pattern]) => pattern.test(type))?.[1] ?? 'h5-image-default'
}
