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

/** Tells when the text may have moved. For `FloatingBox`. */
export const followEditor = (editor: Editor) => (moved: () => void) => {
  editor.on('transaction', moved)
  return () => void editor.off('transaction', moved)
}
