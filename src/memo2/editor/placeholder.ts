import type Quill from 'quill/core.js'
import { readStored, store } from '../storage.ts'

const DEFAULT_TEXT = 'Tap here to start writing...'

/** Shows the app's own hint in the empty memo. */
export function setPlaceholder(editor: Quill, text: string | undefined): void {
  const placeholder = text || DEFAULT_TEXT
  store('local_placeholder', placeholder)
  editor.root.dataset.placeholder = placeholder
}

/** Shows the hint while the memo holds no text. */
export function updatePlaceholder(editor: Quill): void {
  const hasText = editor.editor.delta.ops.some(
    ({ insert }) => typeof insert === 'string' && /\S/.test(insert),
  )
  const shown = hasText ? undefined : readStored('local_placeholder') || DEFAULT_TEXT
  if (editor.root.dataset.placeholder === shown) return
  if (shown) editor.root.dataset.placeholder = shown
  else delete editor.root.dataset.placeholder
}
