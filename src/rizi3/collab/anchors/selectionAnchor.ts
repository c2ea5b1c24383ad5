import type { Range } from '@tiptap/core'
import { splitAnchorIntoParts } from './anchorParts.ts'
import { type CommentAnchor, createCommentAnchor, type SharedEditor } from './commentAnchor.ts'

/** An anchor over what is selected, with whole blocks held by their ids. */
export function createSelectionCommentAnchor(
  editor: SharedEditor,
  { from, to }: Range = editor.state.selection,
): CommentAnchor | null {
  const anchor = createCommentAnchor(editor, from, to)
  return anchor && splitAnchorIntoParts(editor, anchor, from, to)
}
