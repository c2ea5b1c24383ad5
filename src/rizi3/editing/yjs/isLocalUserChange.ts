import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

/**
 * Whether this person changed the shared document: by editing, or by undo and redo. What others wrote, what the host
 * put in and what the editor mended on its own account are not.
 */
export function isLocalUserChange(transaction: Y.Transaction): boolean {
  const { local, origin, meta } = transaction
  const isEdit = origin === ySyncPluginKey || origin instanceof Y.UndoManager
  return local && isEdit && meta.get('addToHistory') !== false
}
