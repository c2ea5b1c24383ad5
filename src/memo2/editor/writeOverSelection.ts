import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import { deleteRange } from 'quill/modules/keyboard.js'

/**
 * Lets people write in the place of what is selected, and beside pieces. Browsers would tear lines and pieces apart while
 * an input method's word grows, or write its first character twice.
 */
export function writeOverSelection(editor: Quill): void {
  const { root, scroll } = editor
  /** What a word that has just begun is to replace; nothing where the browser does it well. */
  let beforeWord: Range | null = null

  root.addEventListener('compositionstart', () => {
    const { isCollapsed, anchorNode } = document.getSelection()!
    beforeWord = isCollapsed && anchorNode instanceof Text ? null : editor.getSelection()
  })
  const begin = ({ inputType }: InputEvent) => {
    const range = inputType === 'insertText' && !document.getSelection()!.isCollapsed && editor.getSelection()
    // Only the marks beside a piece are selected. The browser would pull the line into it.
    if (range && !range.length) editor.setSelection(range, 'silent')
    // The editor itself would let the first letter lead to the old address.
    else if (range && editor.getFormat(range.index, 1).link) replace(editor, range)
    // Only now, as some keyboards begin a word that never comes.
    if (inputType === 'insertCompositionText' && beforeWord) {
      // The editor takes nothing in while a word is being composed.
      scroll.batchEnd()
      replace(editor, beforeWord)
      scroll.batchStart()
      beforeWord = null
    }
  }
  // Ahead of the editor.
  root.addEventListener('beforeinput', begin, { capture: true })
}

/** Puts the caret in the place of the range. What is written there looks like what was, and leads nowhere by itself. */
function replace(editor: Quill, range: Range) {
  const { link, ...formats } = range.length ? editor.getFormat(range.index, 1) : {}
  deleteRange({ quill: editor, range })
  for (const [name, value] of Object.entries(formats)) editor.selection.format(name, value)
}
