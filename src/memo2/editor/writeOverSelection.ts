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
    beforeWord = isWithinText() ? null : editor.getSelection()
  })
  root.addEventListener('beforeinput', ({ inputType }) => {
    // Only now, as some keyboards begin a word that never comes.
    if (inputType !== 'insertCompositionText' || !beforeWord) return
    // The editor takes nothing in while a word is being composed.
    scroll.batchEnd()
    replace(editor, beforeWord)
    scroll.batchStart()
    beforeWord = null
  })
  const typeOver = (event: InputEvent) => {
    const { inputType, data } = event
    const range = inputType === 'insertText' && !document.getSelection()!.isCollapsed && editor.getSelection()
    if (!range || !data) return
    // Only the marks beside a piece are selected. The browser would pull the line into it.
    if (!range.length) return editor.setSelection(range, 'silent')
    const formats = editor.getFormat(range.index, 1)
    if (!formats.link || isWithinText()) return
    // The editor itself would let the first letter lead to the old address.
    event.preventDefault()
    deleteRange({ quill: editor, range })
    editor.insertText(range.index, data, { ...formats, link: false }, 'user')
    editor.setSelection(range.index + data.length, 'silent')
  }
  // Ahead of the editor.
  root.addEventListener('beforeinput', typeOver, { capture: true })
}

/** Whether the selection leaves something of the text node that it is in. */
function isWithinText(): boolean {
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = document.getSelection()!
  if (!(anchorNode instanceof Text) || anchorNode !== focusNode) return false
  return isCollapsed || Math.abs(anchorOffset - focusOffset) < anchorNode.length
}

/** Puts the caret in the place of the range. What is written there looks like what was, and leads nowhere by itself. */
function replace(editor: Quill, range: Range) {
  const { link, ...formats } = range.length ? editor.getFormat(range.index, 1) : {}
  deleteRange({ quill: editor, range })
  for (const [name, value] of Object.entries(formats)) editor.selection.format(name, value)
}
