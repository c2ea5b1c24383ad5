import { Platform } from '../shell/platform.ts'
import { styleRoot } from './styleRoot.ts'

/** The key code of what an input method takes for itself. In WebKit, such a key may come when the composition has ended. */
const COMPOSING = 229

/**
 * Leaves two keys to the input method while a word is composed: Escape cancels the word, and closes no field or dialog. Enter
 * ends it, and sends no field; ProseMirror has rules of its own for that.
 *
 * Android's keyboards compose every word, and still do when Enter is pressed. Only the key code tells there what is theirs, so
 * all other keys of a field lose their `isComposing`, which fields and libraries ask.
 */
export function leaveKeysToInputMethod(): void {
  const keep = (event: Event) => {
    const { key, isComposing, keyCode } = event as KeyboardEvent
    if (!isComposing && keyCode !== COMPOSING) return
    const isInEditor = (event.composedPath()[0] as Element).matches('.ProseMirror')
    if (keyCode !== COMPOSING && Platform.isAndroid()) {
      if (!isInEditor) Object.defineProperty(event, 'isComposing', { value: false })
    } else if (key === 'Escape' || (key === 'Enter' && !isInEditor)) event.stopImmediatePropagation()
  }
  styleRoot().addEventListener('keydown', keep, true)
}
