import { randomId } from '../../../common/randomId.ts'
import type { HostFile } from '../files/insertMedia.ts'
import { onFileUploadProgress, onUploadResult, requestFileDrop } from './hostUploads.ts'
import { MAX_UPLOAD_SIZE } from './maxUploadSize.ts'

/**
 * Sends a file to the host, which alone stores files, and resolves with what the host made of it. Rejects when it is too
 * large, when the host refuses it, and when the signal aborts.
 */
export function uploadImageFile(
  file: File,
  onProgress?: (report: { progress: number }) => void,
  signal?: AbortSignal,
): Promise<HostFile> {
  if (!file) return Promise.reject(new Error('No file provided'))
  if (file.size > MAX_UPLOAD_SIZE) return Promise.reject(tooLarge(MAX_UPLOAD_SIZE))
  return new Promise((uploaded, failed) => {
    const nodeId = randomId()
    const cancel = () => failed(new Error('Upload cancelled'))
    if (signal?.aborted) return cancel()
    signal?.addEventListener('abort', cancel, { once: true })
    const ends = [
      onFileUploadProgress(nodeId, ({ progress = 0 }) => {
        if (!signal?.aborted) onProgress?.({ progress })
      }),
      onUploadResult(nodeId, result => {
        for (const end of ends) end()
        const { status, url, error, ...details } = result
        const fileName = details.fileName || file.name
        const fileSize = details.fileSize ?? file.size
        if (status === 'success' && url)
          uploaded({ ...details, type: details.type || file.type, url, fileName, fileSize })
        else failed(new Error(error || 'Upload failed'))
      }),
    ]
    requestFileDrop({ files: [file], source: 'file', nodeId, maxSize: MAX_UPLOAD_SIZE })
  })
}

/** Files that are not taken at all: one is larger than `maxSize` bytes, or there are more than `limit`. */
export class FileRefusal extends Error {
  constructor(
    message: string,
    readonly reason: { maxSize: number } | { limit: number },
  ) {
    super(message)
  }
}

export function tooLarge(maxSize: number): FileRefusal {
  return new FileRefusal(`File size exceeds maximum allowed (${maxSize / 1024 / 1024}MB)`, { maxSize })
}
