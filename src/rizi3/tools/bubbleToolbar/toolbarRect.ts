import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { caretRect } from '../../editing/view/editorAnchor.ts'

/** The height of the toolbar with the space around it, in px. */
const ROOM = 56

/**
 * What the toolbar stands above, or below where there is no room: everything from the top of the first selected block to
 * the last selected line. Where that fills the window, the toolbar stands at its upper edge.
 */
export function toolbarRect(editor: Editor): DOMRect {
  const box = selectedBox(editor)
  const top = isFilledBy(box) ? ROOM : box.top
  return new DOMRect(box.left, top, box.width, box.bottom - top)
}

/** Whether the selection leaves no room for the toolbar above or below it. Readers always have it beside the selection. */
export function usesFixedToolbar(editor: Editor): boolean {
  return editor.isEditable && isFilledBy(selectedBox(editor))
}

const isFilledBy = ({ top, bottom }: DOMRect) => top < ROOM && bottom > window.innerHeight - ROOM

function selectedBox(editor: Editor): DOMRect {
  const { view, state } = editor
  const { selection } = state
  if (selection instanceof CellSelection) {
    const { $anchorCell, $headCell } = selection
    const cells = [$anchorCell, $headCell].map(({ pos }) => view.nodeDOM(pos) as Element)
    const boxes = cells.map(cell => cell.getBoundingClientRect())
    const [left, top] = [Math.min(...boxes.map(box => box.left)), Math.min(...boxes.map(box => box.top))]
    const right = Math.max(...boxes.map(box => box.right))
    return new DOMRect(left, top, right - left, Math.max(...boxes.map(box => box.bottom)) - top)
  }
  const { node, offset } = view.domAtPos(selection.from)
  const element = node instanceof Element ? node : node.parentElement
  const first =
    selection instanceof NodeSelection
      ? element!.childNodes[offset]
      : element!.closest('p, h1, h2, h3, h4, li, blockquote')
  const line = caretRect(editor, selection.from)
  const block = first instanceof Element ? first.getBoundingClientRect() : line
  const end = selection instanceof NodeSelection ? block.bottom : caretRect(editor, selection.to).bottom
  return new DOMRect(block.left, block.top, block.width, Math.max(end - block.top, 0))
}
