import type { EditorView } from '@tiptap/pm/view'

/** Has ProseMirror read the browser's selection now. It would hear of a moved caret only with the next frame. */
export function readCaret(view: EditorView) {
  const { domObserver } = view as EditorView & { domObserver: { flush(): void } }
  domObserver.flush()
}
