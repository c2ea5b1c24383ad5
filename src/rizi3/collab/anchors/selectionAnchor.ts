import type { Range } from '@tiptap/core'
import type { Selection } from '@tiptap/pm/state'
import { rebuildAnchorFromParts, splitAnchorIntoParts } from './anchorParts.ts'
import { type CommentAnchor, createCommentAnchor, type SharedEditor } from './commentAnchor.ts'

/** An anchor over what is selected: selected cells are a piece each, and whole blocks are held by their ids. */
export function createSelectionCommentAnchor(
  editor: SharedEditor,
  selected: Range | Selection = editor.state.selection,
): CommentAnchor | null {
  const anchors = rangesOf(selected).flatMap(({ from, to }) => {
    const anchor = createCommentAnchor(editor, from, to)
    return anchor ? splitAnchorIntoParts(editor, anchor, from, to) : []
  })
  if (anchors.length < 2) return anchors[0] ?? null
  const parts = anchors.flatMap(({ from, to, parts }) => parts ?? { from, to })
  return rebuildAnchorFromParts(editor, anchors[0], parts)
}

/** In document order: the first range of a CellSelection is the cell that was selected last. */
function rangesOf(selected: Range | Selection): Range[] {
  if (!('ranges' in selected)) return [selected]
  return selected.ranges
    .map(({ $from, $to }) => ({ from: $from.pos, to: $to.pos }))
    .sort((one, other) => one.from - other.from)
}
