import type { EditorView } from '@tiptap/pm/view'

/** Sends a `dragover` or `drop` to the editor as if the pointer were at another place. */
export function dragElsewhere(view: EditorView, event: DragEvent, clientX: number, clientY: number) {
  const { type, dataTransfer, ctrlKey, metaKey, altKey } = event
  view.dom.dispatchEvent(
    new DragEvent(type, {
      bubbles: true,
      cancelable: true,
      composed: true,
      clientX,
      clientY,
      dataTransfer,
      ctrlKey,
      metaKey,
      altKey,
    }),
  )
}
