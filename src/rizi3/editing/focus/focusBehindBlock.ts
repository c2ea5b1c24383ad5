import type { Editor } from '@tiptap/core'
import { Platform } from '../../shell/platform.ts'
import { placeCaretBehind } from '../keyboard/gapCursor.ts'
import { findBlock } from '../yjs/relativePositions.ts'

/**
 * Gives the focus back to the memo when what a card opened is closed, with the caret behind the card. In the app the focus
 * would bring up the keyboard.
 */
export function focusBehindBlock(editor: Editor, id: string) {
  if (Platform.isApp() || editor.isDestroyed || !editor.isEditable) return
  const card = findBlock(editor.state.doc, id)
  if (card) {
    const { tr: transaction } = editor.state
    placeCaretBehind(transaction, card.position)
    editor.view.dispatch(transaction)
  }
  editor.view.focus()
}
