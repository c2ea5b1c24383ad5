import type { Editor } from '@tiptap/core'
import type * as Y from 'yjs'
import { localIdOf } from '../../editing/yjs/sharedDocument.ts'
import { Platform } from '../../shell/platform.ts'
import { followAbandonedCards } from './abandonedCards.ts'
import { startRecoveryUploader } from './uploader.ts'

/** Looks after what was recorded for the open memo on this device, until the returned function is called. */
export function followRecordings(editor: Editor, document: Y.Doc): () => void {
  const endCards = followAbandonedCards(editor, localIdOf(document) ?? '')
  // The native app uploads what it has recorded itself.
  const endUploads = Platform.isApp() ? () => {} : startRecoveryUploader(editor)
  return () => {
    endCards()
    endUploads()
  }
}
