import { useSyncExternalStore } from 'react'
import { createEmitter } from '../../../common/createEmitter.ts'
import { type FileKind, getFileKind } from '../../../common/getFileKind.ts'
import { randomId } from '../../../common/randomId.ts'
import type { HostFile } from '../files/insertMedia.ts'
import type { HostUploadNotice } from './hostUploads.ts'
import { FileRefusal, tooLarge } from './uploadImageFile.ts'

export interface FileUploadOptions {
  /** In bytes. Without it, or with 0, any size. */
  maxSize?: number
  /** How many files at once. Without it, or with 0, any number. */
  limit?: number
  upload(
    file: File,
    onProgress: (report: { progress: number }) => void,
    signal: AbortSignal,
  ): Promise<HostFile>
  onError?(error: Error): void
}

/** One file on its way, or one that failed or has arrived. */
export interface FileUploadItem {
  id: string
  fileName: string
  fileSize: number
  fileType: FileKind
  /** In per cent. */
  progress: number
  status: 'uploading' | 'success' | 'error'
  thumbnailUrl?: string
  /** What the host made of it. */
  uploaded?: HostFile
  abortController: AbortController
}

export type FileUpload = ReturnType<typeof createFileUpload>

/** Uploads files and tells how far they are. It belongs to no view: an upload goes on while nobody looks. */
export function createFileUpload({ maxSize, limit, upload, onError }: FileUploadOptions) {
  let items: readonly FileUploadItem[] = []
  /** The host goes on reporting files that were removed or placed. */
  const removed = new Set<string>()
  const changes = createEmitter()

  function set(next: readonly FileUploadItem[]) {
    items = next
    changes.emit()
  }
  const find = (id: string) => items.find(item => item.id === id)
  const patch = (id: string, change: Partial<FileUploadItem>) =>
    set(items.map(item => (item.id === id ? { ...item, ...change } : item)))

  async function uploadFile(file: File): Promise<HostFile | null> {
    if (maxSize && file.size > maxSize) {
      onError?.(tooLarge(maxSize))
      return null
    }
    const fileType = getFileKind(file)
    const item: FileUploadItem = {
      id: randomId(),
      fileName: file.name,
      fileSize: file.size,
      fileType,
      progress: 0,
      status: 'uploading',
      ...(fileType === 'image' && { thumbnailUrl: URL.createObjectURL(file) }),
      abortController: new AbortController(),
    }
    const { signal } = item.abortController
    set([...items, item])
    try {
      const uploaded = await upload(file, ({ progress }) => patch(item.id, { progress }), signal)
      if (signal.aborted) return null
      if (!uploaded.url) throw new Error('Upload failed: No URL returned')
      patch(item.id, { status: 'success', progress: 100, uploaded })
      return uploaded
    } catch (error) {
      if (signal.aborted) return null
      patch(item.id, { status: 'error', progress: 0 })
      onError?.(error instanceof Error ? error : new Error('Upload failed'))
      return null
    }
  }

  function release({ id, abortController, thumbnailUrl }: FileUploadItem) {
    removed.add(id)
    abortController.abort()
    if (thumbnailUrl?.startsWith('blob:')) URL.revokeObjectURL(thumbnailUrl)
  }

  return {
    getItems: () => items,
    subscribe: changes.subscribe,
    /** Uploads all files at the same time. Answers with those that arrived, in order. */
    async uploadFiles(files: readonly File[]): Promise<HostFile[]> {
      if (!files.length) {
        onError?.(new Error('No files to upload'))
        return []
      }
      if (limit && files.length > limit) {
        const message = `Maximum ${limit} ${limit === 1 ? 'file' : 'files'} allowed`
        onError?.(new FileRefusal(message, { limit }))
        return []
      }
      const uploaded = await Promise.all(files.map(uploadFile))
      return uploaded.filter(file => file !== null)
    },
    /** Takes what the host says of a file that it uploads by itself, such as one from its clipboard. */
    hear({ fileId, status, progress, ...notice }: HostUploadNotice) {
      if (removed.has(fileId)) return
      const { fileName = '', fileSize = 0, type, fileType, thumbnailUrl, url = '', error } = notice
      if (!find(fileId)) {
        const kind = getFileKind(fileName, typeof type === 'string' ? type : undefined)
        const item = {
          id: fileId,
          fileName,
          fileSize,
          fileType: kind,
          abortController: new AbortController(),
        }
        set([...items, { ...item, progress: 0, status: 'uploading', thumbnailUrl }])
      }
      if (status === undefined || status === 'uploading') {
        patch(fileId, { ...(progress !== undefined && { progress }), ...(fileName && { fileName }) })
      } else if (status === 'success' && url) {
        const uploaded = {
          url,
          fileName: fileName || find(fileId)!.fileName,
          fileSize,
          type,
          fileType,
          fileId,
          thumbnailUrl,
        }
        patch(fileId, { status: 'success', progress: 100, uploaded })
      } else {
        patch(fileId, { status: 'error', progress: 0 })
        onError?.(new Error(error || 'Upload failed'))
      }
    },
    removeFileItem(id: string) {
      const item = find(id)
      if (!item) return
      release(item)
      set(items.filter(each => each !== item))
    },
    clearAllFiles() {
      items.forEach(release)
      set([])
    },
  }
}

/** The files of an upload, for components. */
export function useFileUpload(upload: FileUpload) {
  return { ...upload, fileItems: useSyncExternalStore(upload.subscribe, upload.getItems) }
}
