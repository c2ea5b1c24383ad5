import type { EditorState } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Transaction } from 'yjs'

/**
 * The Y.Transaction being applied to the editor; nothing while the user's own edit is. Reads the private
 * Y.Doc._transactionCleanups: check when upgrading Yjs.
 */
export function currentYTransaction(state: EditorState): Transaction | undefined {
  return ySyncPluginKey.getState(state)?.doc._transactionCleanups[0]
}
