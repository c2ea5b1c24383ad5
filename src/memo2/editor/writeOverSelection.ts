import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import { deleteRange } from 'quill/modules/keyboard.js'

/**
 * Lets people write in the place of what is selected. Browsers would tear lines and pieces apart while an input method's
 * word grows; and where nothing but the marks beside a piece is selected, they would pull the line into it.
 */
export function writeOverSelection(editor: Quill): void {
  const { root, scroll } = editor
  const selectedRange = () => (document.getSelection()?.isCollapsed ? null : editor.getSelection())
  let beforeWord: Range | null = null

  root.addEventListener('compositionstart', () => {
    beforeWord = selectedRange()
  })
  root.addEventListener('beforeinput', ({ inputType }) => {
    if (inputType === 'insertText') {
      const range = selectedRange()
      if (range?.length === 0) editor.setSelection(range, 'silent')
    }
    // Only now, as some keyboards begin a word that never comes.
    if (inputType === 'insertCompositionText' && beforeWord) {
      // The editor takes nothing in while a word is being composed.
      scroll.batchEnd()
      deleteRange({ quill: editor, range: beforeWord })
      scroll.batchStart()
      beforeWord = null
    }
  })
}
