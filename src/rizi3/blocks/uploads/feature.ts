import type { Editor } from '@tiptap/core'
import { File, Paperclip } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { handleInsertMedia } from '../files/insertMedia.ts'
import { ImageUpload } from './imageUpload.ts'
import { MAX_UPLOAD_SIZE } from './maxUploadSize.ts'
import { insertPlaceholder } from './placeholderUploads.ts'
import { uploadImageFile } from './uploadImageFile.ts'
import uploadStyles from './uploads.css?inline'

addStyles(uploadStyles, 'blocks')

interface UploadRequest {
  /** File types, as a file field takes them. */
  accept?: string
  /** How many files. */
  limit?: number
  /** In bytes. */
  maxSize?: number
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** Begins an upload at the selection, such as for the host's own button. */
    HostRequestUpload: UploadRequest
  }
  interface ToHost {
    /** The user asked for files in a menu of the page. In the native app, send it back, and the upload begins. */
    HostRequestUpload: UploadRequest
  }
}

declare module '../../editing/features.ts' {
  interface FeatureActions {
    file: MemoAction
  }
}

export const uploads: Feature = {
  extensions: {
    document: ({ isPreview = false }) => [
      isPreview ? ImageUpload : ImageUpload.configure({ upload: uploadImageFile, isPlaced: true }),
    ],
    display: () => [ImageUpload],
  },
  blocks: { imageUpload: { hasId: true, kind: 'upload', icon: File, hasOwnTools: true } },
  actions: {
    file: {
      text: 'common.file.label',
      icon: Paperclip,
      // It comes back from the host as a request to begin an upload.
      request: () => hostBus.emit('HostRequestUpload', { accept: '', limit: 6, maxSize: MAX_UPLOAD_SIZE }),
      slash: { keywords: 'file upload 文件 上传' },
    },
  },
  companions: {
    insertMedia: ({ editor }) =>
      hostBus.on('editor.insert.file', ({ files }) => handleInsertMedia(editor, files)),
    uploadRequest: ({ editor }) => hostBus.on('HostRequestUpload', request => beginUpload(editor, request)),
  },
}

/** Lets the host begin an upload at the selection. */
function beginUpload(editor: Editor, { accept = '', limit, maxSize }: UploadRequest) {
  if (editor.isDestroyed || !editor.isEditable) return
  console.log('[useHostUploadRequest] 收到主项目上传请求')
  if (editor.view.dom.querySelector('.richkit-image-upload-previews')) {
    console.warn('[useHostUploadRequest] Upload in progress, please try again later')
    return
  }
  insertPlaceholder(editor, { accept, limit: limit || 1, maxSize })
}
