import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

/**
 * Whether a Y.Transaction is this user's own edit, undo or redo. Remote changes, writes of the host and automatic repairs
 * ("addToHistory" false) are not.
 */
export function isLocalUserChange(transaction: Y.Transaction): boolean {
  const { local, origin, meta } = transaction
  const isEdit = origin === ySyncPluginKey || origin instanceof Y.UndoManager
  return local && isEdit && meta.get('addToHistory') !== false
}
