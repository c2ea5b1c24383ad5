import type { EditorState } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Transaction } from 'yjs'

/**
 * The change of the shared document that the editor is being told of. It stays the same while the mending of crossed moves
 * follows as a transaction of its own. Nobody sees the memo between the two, where words may be missing or stand twice.
 */
export function arrivalIn(state: EditorState): Transaction | undefined {
  return ySyncPluginKey.getState(state)?.doc._transactionCleanups[0]
}
