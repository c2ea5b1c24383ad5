import type { Editor, FocusPosition } from '@tiptap/core'
import { collapseSelection } from './clearEditorSelection.ts'
import { beginFocusGuard, dismissEditorFocus } from './focusGuards.ts'

declare module '@tiptap/core' {
  interface EditorEvents {
    /** The host ended the writing. */
    contentBlur: []
  }
}

/** Puts the focus into the memo. Selecting all of it is for copying: no keyboard comes, and nothing scrolls. */
export function focusEditor(editor: Editor, position: FocusPosition = 'end') {
  const isAll = position === 'all'
  if (isAll) beginFocusGuard(1000)
  editor.commands.focus(position, { scrollIntoView: !isAll })
  // ProseMirror would select a card that stands there.
  if (!isAll) collapseSelection(editor.view)
}

export function blurEditor(editor: Editor) {
  beginFocusGuard(1000)
  collapseSelection(editor.view)
  // A caption or formula has a field of its own.
  dismissEditorFocus(editor.view.dom)
  editor.commands.blur()
  editor.emit('contentBlur')
}
