import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'

/**
 * Selects all text of the block that the caret is in, or of the list or quote around an empty line. It never reaches
 * beyond a table cell, nor beyond the blocks at the top of the memo: an empty one keeps its caret.
 */
export function selectEnclosingBlockText({ state, view }: Editor) {
  const { empty, $from } = state.selection
  if (!empty) return
  for (let depth = $from.depth; depth > 0; depth--) {
    const { textContent, type } = $from.node(depth)
    if (!textContent.trim() && type.spec.isolating) return
    if (!textContent.trim()) continue
    const [$start, $end] = [$from.start(depth), $from.end(depth)].map(edge => state.doc.resolve(edge))
    view.dispatch(state.tr.setSelection(TextSelection.between($start, $end)))
    return
  }
}
