import type Quill from 'quill/core.js'
import { afterWord } from './afterWord.ts'

const KEYS: Readonly<Record<string, string>> = {
  deleteContentBackward: 'Backspace',
  deleteContentForward: 'Delete',
  insertParagraph: 'Enter',
}

/**
 * Keyboards on the screen often send no keys, only what they are about to do. The editor acts on keys: it gets them
 * here, so that lists, tables and embeds behave the same under a finger.
 */
export function hearScreenKeyboard(editor: Quill): void {
  editor.root.addEventListener('beforeinput', event => {
    const key = KEYS[event.inputType]
    if (!key || event.defaultPrevented || event.isComposing) return
    const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    if (key === 'Enter') {
      event.preventDefault()
      // Many keyboards still compose the last word of the line.
      return afterWord(editor, () => void editor.root.dispatchEvent(press))
    }
    editor.root.dispatchEvent(press)
    if (press.defaultPrevented) event.preventDefault()
  })
  editor.root.addEventListener('beforeinput', event => {
    const { inputType, data } = event
    if (event.defaultPrevented || inputType !== 'insertText' || !data?.includes('\n')) return
    event.preventDefault()
    // Only the keyboard's own clipboard has lines.
    editor.clipboard.onPaste(editor.getSelection(true), { text: data })
  })
  editor.on('composition-before-end', () => {
    // Else Quill puts the caret behind a word in a format that was just chosen only later, when it may have moved on.
    editor.selection.composing = false
  })
}
