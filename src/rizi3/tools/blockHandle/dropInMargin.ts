import type { Editor } from '@tiptap/core'
import type { EditorView } from '@tiptap/pm/view'
import { dragElsewhere } from '../../editing/drag/dragElsewhere.ts'
import { draggedRange, heldBlocks } from '../../editing/drag/heldBlocks.ts'
import { blockAtPoint } from './blockAtPoint.ts'

/**
 * Lets blocks be dropped where the pointer is when a handle is dragged straight up or down: in the margin of the memo, at
 * the end of the column before their own, or beside the items of a list. So can selected text, and files, which the browser
 * would open. The editor gets the same event at the nearest place in the text. Returns what ends it.
 */
export function dropInMargin({ view }: Editor, scroller: HTMLElement): () => void {
  function forward(event: DragEvent) {
    const bringsFiles = view.editable && event.dataTransfer?.types.includes('Files')
    // The events made here pass here as well.
    if (!event.isTrusted || !(view.dragging || bringsFiles)) return
    if (!heldBlocks(view)) return forwardToLine(event)
    const column = columnBesideHandle(view, scroller, event.clientX)
    if (!column && event.composedPath().includes(view.dom)) return
    event.preventDefault()
    event.stopPropagation()
    const block = blockAtPoint(view, column ? column.left + 1 : event.clientX, event.clientY)
    const element = block && view.nodeDOM(block.position)
    if (!(element instanceof HTMLElement)) return
    const { left, top, bottom } = element.getBoundingClientRect()
    const { right } = (columnAround(element) ?? view.dom).getBoundingClientRect()
    // Below the line of an item come its sub-items.
    const subItem = element.matches('li') && element.querySelector('li')?.getBoundingClientRect()
    const isLower = event.clientY > (top + (subItem ? subItem.top : bottom)) / 2
    // ProseMirror drops below a block when the place lies in its second half.
    const [clientX, clientY] =
      isLower && subItem
        ? [subItem.left + 2, subItem.top + 2]
        : [isLower ? right - 2 : left + 2, event.clientY]
    dragElsewhere(view, event, clientX, clientY)
  }
  function forwardToLine(event: DragEvent) {
    // Other fields beside the memo take text and files, too.
    if (!(event.target as Element).contains(view.dom)) return
    event.preventDefault()
    event.stopPropagation()
    const { left, right } = view.dom.getBoundingClientRect()
    dragElsewhere(view, event, Math.min(Math.max(event.clientX, left + 1), right - 1), event.clientY)
  }
  // Ahead of the editor, which would take the place under the pointer.
  scroller.addEventListener('dragover', forward, true)
  scroller.addEventListener('drop', forward, true)
  return () => {
    scroller.removeEventListener('dragover', forward, true)
    scroller.removeEventListener('drop', forward, true)
  }
}

/** The column or page of the dragged block, while the pointer is above or below the handle by which it was taken. */
function columnBesideHandle(view: EditorView, scroller: HTMLElement, x: number): DOMRect | undefined {
  const handle = scroller.querySelector('.bab-root')?.getBoundingClientRect()
  if (!handle || x < handle.left || x > handle.right) return
  const dragged = draggedRange(view)
  const element = dragged && view.nodeDOM(dragged.from)
  if (element instanceof HTMLElement) return (columnAround(element) ?? view.dom).getBoundingClientRect()
}

const columnAround = (element: HTMLElement) => element.closest('[data-type="column"]')
