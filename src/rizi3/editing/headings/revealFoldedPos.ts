import type { Editor } from '@tiptap/core'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { foldedIdsAt, foldPluginKey } from './foldState.ts'

/** Opens every folded section that hides the position. Whoever scrolls to a place calls it first. */
export function revealFoldedPos(editor: Editor | null | undefined, position: number): boolean {
  if (!editor || editor.isDestroyed) return false
  const transaction = editor.state.tr
  if (!revealIn(transaction, editor.state, position)) return false
  editor.view.dispatch(transaction)
  return true
}

/** `revealFoldedPos` for a transaction that is still being built on the state. */
export function revealIn(transaction: Transaction, state: EditorState, position: number): boolean {
  const ids = foldedIdsAt(state, position)
  if (ids.length) transaction.setMeta(foldPluginKey, { type: 'unfold', ids })
  return ids.length > 0
}
