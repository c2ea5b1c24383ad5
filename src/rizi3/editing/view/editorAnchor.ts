import type { Editor } from '@tiptap/core'
import type { Anchor } from '../../ui/overlays/useFloatingPanel.ts'

/** Where a floating element stands beside the editor's text, measured anew whenever it is placed. */
export function editorAnchor({ view }: Editor, measure: () => DOMRect): Anchor {
  return { getBoundingClientRect: measure, contextElement: view.dom }
}

/** The caret's box at a position: no width, one line high. */
export function caretRect({ view, state }: Editor, position: number): DOMRect {
  const { left, top, bottom } = view.coordsAtPos(Math.min(position, state.doc.content.size))
  return new DOMRect(left, top, 0, bottom - top)
}

/** The box around what is selected; a caret's for an empty selection. */
export function selectionRect(editor: Editor): DOMRect {
  const { from, to } = editor.state.selection
  const start = caretRect(editor, from)
  const end = caretRect(editor, to)
  if (start.top === end.top) return new DOMRect(start.left, start.top, end.left - start.left, start.height)
  const { left, right } = editor.view.dom.getBoundingClientRect()
  return new DOMRect(left, start.top, right - left, end.bottom - start.top)
}

/** Tells when the text may have moved. For `FloatingBox`. */
export const followEditor = (editor: Editor) => (moved: () => void) => {
  editor.on('transaction', moved)
  return () => void editor.off('transaction', moved)
}
