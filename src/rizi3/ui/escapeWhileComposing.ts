import { styleRoot } from './styleRoot.ts'

/** The key code of what an input method takes for itself. In WebKit, such a key may come when the composition has ended. */
const COMPOSING = 229

/** Leaves Escape to the input method while a word is composed: it cancels the word, and closes no field or dialog. */
export function leaveEscapeToInputMethod(): void {
  const keep = (event: Event) => {
    const { key, isComposing, keyCode } = event as KeyboardEvent
    if (key === 'Escape' && (isComposing || keyCode === COMPOSING)) event.stopImmediatePropagation()
  }
  styleRoot().addEventListener('keydown', keep, true)
}
