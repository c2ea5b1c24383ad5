import type { Editor } from '@tiptap/core'
import { heldBlocks } from '../../editing/drag/heldBlocks.ts'
import { blockAtPoint } from './blockAtPoint.ts'

/**
 * Lets blocks be dropped in the margin, where the pointer is when a handle is dragged straight up or down: the editor
 * gets the same event at the nearest place in the text. Returns what ends it.
 */
export function dropInMargin({ view }: Editor, scroller: HTMLElement): () => void {
  function forward(event: DragEvent) {
    // Not `contains`: the editor's own drop may have replaced the element under the pointer.
    if (!heldBlocks(view) || event.composedPath().includes(view.dom)) return
    event.preventDefault()
    const { left, right } = view.dom.getBoundingClientRect()
    const block = blockAtPoint(view, event.clientX, event.clientY)
    const element = block && view.nodeDOM(block.position)
    if (!(element instanceof HTMLElement)) return
    // ProseMirror drops below a block when the place lies in its second half.
    const { top, height } = element.getBoundingClientRect()
    const clientX = event.clientY > top + height / 2 ? right - 2 : left + 2
    const { clientY, dataTransfer, ctrlKey, metaKey, altKey } = event
    view.dom.dispatchEvent(
      new DragEvent(event.type, {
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
  scroller.addEventListener('dragover', forward)
  scroller.addEventListener('drop', forward)
  return () => {
    scroller.removeEventListener('dragover', forward)
    scroller.removeEventListener('drop', forward)
  }
}
