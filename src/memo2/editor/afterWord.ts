import type Quill from 'quill/core.js'

/**
 * Acts on the memo once the word that a keyboard is still composing has become part of it. The editor knows nothing of
 * such a word: a change around it would lose it, or leave the editor waiting for its end for ever.
 */
export function afterWord(editor: Quill, act: () => void): void {
  if (!editor.composition.isComposing) {
    act()
    return
  }
  if (editor.hasFocus()) letKeyboardFinish(editor.root)
  // Browsers keep quiet about a word whose text was taken away under it.
  editor.root.dispatchEvent(new CompositionEvent('compositionend'))
  // The editor takes the word in only after that event.
  queueMicrotask(act)
}

/** Keyboards leave their word as it stands when the focus goes. */
function letKeyboardFinish(root: HTMLElement) {
  const selection = document.getSelection()!
  const { focusNode, focusOffset } = selection
  root.blur()
  root.focus({ preventScroll: true })
  if (focusNode?.isConnected) selection.collapse(focusNode, focusOffset)
}
