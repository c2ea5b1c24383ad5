import { openDB } from 'idb'
import { randomId } from '../../../common/randomId.ts'
import { ATTACHMENT_MAX_FILE_SIZE, ATTACHMENT_MAX_FILES, attachmentType } from '../core/index.ts'
import type { FileServices } from '../ui/attachments/attachmentField.ts'

/** As many as the table remembers: what it still shows must not be revoked. */
const KEPT_URLS = 128

/** Keeps the files of cells on the device, for pages without a server. */
export function createDemoAttachmentServices(): FileServices {
  const urls = new Map<string, string>()
  return {
    maxFiles: ATTACHMENT_MAX_FILES,
    maxFileSize: ATTACHMENT_MAX_FILE_SIZE,

    async upload(file, { signal, onProgress }) {
      const checkSignal = () => {
        if (signal.aborted) throw new Error('Upload cancelled')
      }
      checkSignal()
      const fileId = randomId()
      await withFiles(files => files.put('files', file, fileId))
      checkSignal()
      onProgress(100)
      return { fileId, fileName: file.name, fileSize: file.size, type: attachmentType(file.type) }
    },

    async resolve({ fileId }) {
      const known = urls.get(fileId)
      if (known) return known
      const file = await withFiles(files => files.get('files', fileId))
      if (!(file instanceof Blob)) throw new Error('File is unavailable')
      const url = URL.createObjectURL(file)
      urls.set(fileId, url)
      if (urls.size > KEPT_URLS) {
        const [oldest, itsUrl] = urls.entries().next().value!
        URL.revokeObjectURL(itsUrl)
        urls.delete(oldest)
      }
      return url
    },
  }
}

type Files = Awaited<ReturnType<typeof openDB>>

async function withFiles<T>(use: (files: Files) => Promise<T>): Promise<T> {
  const files = await new Promise<Files>((resolve, reject) => {
    openDB('orvik_grid_demo_attachments', 1, {
      upgrade: database => void database.createObjectStore('files'),
      blocked: () => reject(new Error('Local attachment storage is blocked')),
    }).then(resolve, reject)
  })
  try {
    return await use(files)
  } finally {
    files.close()
  }
}
