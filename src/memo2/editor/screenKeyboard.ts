import type Quill from 'quill/core.js'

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
    editor.root.dispatchEvent(press)
    if (press.defaultPrevented) event.preventDefault()
  })
}
