import type { FileKind } from '../../../common/getFileKind.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'

/** The host's numbers for kinds of media. */
export const MEDIA_TYPE = { image: 2, video: 3, audio: 4, file: 5 } as const

interface MediaEntry {
  url: string
  fileName: string
  thumbnailUrl?: string
  expireTime: number | string
  fileId: string
  type: number
  fileSize: number
}

/** Several pictures or a film to look at, or one file to open or save. */
type MediaPreview =
  | { index: number; type: number; mediaList: readonly MediaEntry[] }
  | {
      action: 'preview' | 'download'
      url: string
      fileType: FileKind
      fileName: string
      expireTime: number
      fileId: string
      type: number
    }

/** A card that the user opens: a film (type 3), sound (4), or an object of the host with what it is known by. */
export interface CardPreview {
  type?: number | string | null
  title?: string | null
  /** Of a file. */
  fileId?: string | null
  fileName?: string | null
  url?: string | null
  expireTime?: number | string | null
  /** Of sound: whether it goes on playing. */
  isPlaying?: boolean
  /** Of an object of the host: its ids and what the card holds of it. */
  [field: string]: unknown
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.media.preview': MediaPreview
    'editor.card.preview': CardPreview
    /** A file in a copied chat. Its fields are as the chat wrote them. */
    'editor.file.preview': {
      fileId: string | null
      url: string
      type: string | null
      expireTime: string | null
    }
  }
}

/** Has the host show media, or save a file. */
export function requestMediaPreview(preview: MediaPreview) {
  hostBus.emit('editor.media.preview', preview)
}

interface Attachment {
  url: string
  type: FileKind
  name: string
  thumbnail?: string
  id?: string
  size?: number
}

/** Has the host open or save what is attached to a comment. The native app plays films and sound itself. */
export function requestAttachmentPreview(attachment: Attachment, action: 'preview' | 'download') {
  const { url, type, name: fileName, thumbnail = '', id: fileId = '', size = 0 } = attachment
  const isPlayed = Platform.isApp() && action === 'preview' && url !== ''
  if (isPlayed && type === 'video') {
    const entry = { url, fileName, thumbnailUrl: thumbnail, expireTime: 0, fileId, type: 3, fileSize: size }
    requestMediaPreview({ index: 0, type: 3, mediaList: [entry] })
  } else if (isPlayed && type === 'audio') {
    const sound = { fileName, fileId, type: 4, url, size: String(size), isPlaying: true }
    hostBus.emit('editor.card.preview', { expireTime: '', ...sound })
  } else {
    const common = { url, fileName, fileId, expireTime: 0 }
    requestMediaPreview({ action, fileType: type, type: MEDIA_TYPE[type], ...common })
  }
}
