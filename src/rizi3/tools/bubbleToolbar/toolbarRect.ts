import type { Editor } from '@tiptap/core'
import { caretRect } from '../../editing/view/editorAnchor.ts'

/**
 * What the toolbar stands above: the block in which the selection starts, or the selected lines once the start of that
 * block has scrolled out of sight.
 */
export function toolbarRect(editor: Editor): DOMRect {
  const { from, to } = editor.state.selection
  const { node } = editor.view.domAtPos(from)
  const element = node instanceof Element ? node : node.parentElement
  const block = element?.closest('p, h1, h2, h3, h4, li, blockquote')?.getBoundingClientRect()
  const line = caretRect(editor, from)
  if (!block) return line
  if (block.top >= 0) return block
  const bottom = Math.max(line.bottom, caretRect(editor, to).bottom)
  const top = Math.max(line.top, 0)
  return new DOMRect(block.left, top, block.width, Math.max(bottom - top, 0))
}
