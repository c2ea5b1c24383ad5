import type { Editor } from '@tiptap/core'
import { resolveAnchorRanges, splitAnchorIntoParts } from '../../collab/anchors/anchorParts.ts'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import { type CommentAnchor, createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import { getCardId, isBlockActionLocked, isCommentableBlockType } from '../../editing/blockTypes.ts'

/** The anchor of a comment on one whole block, with what the comment quotes. Null where there can't be one. */
export function buildModuleCommentAnchor(
  editor: Editor,
  position: number,
  type: string,
  id?: string | null,
): { anchor: CommentAnchor; anchorText: string } | null {
  if (!isCommentableBlockType(type) || !isCommentAvailable(editor)) return null
  const node = editor.state.doc.nodeAt(position)
  if (node?.type.name !== type || (id && getCardId(node) !== id)) return null
  if (isBlockActionLocked(type, node.attrs)) return null
  const end = position + node.nodeSize
  const whole = createCommentAnchor(editor, position, end)
  if (!whole) return null
  const split = splitAnchorIntoParts(editor, whole, position, end, { moduleEntry: true })
  // It collapses onto the start of the block, which stays when everything else in it is rewritten.
  const to = type === 'katex' ? split.to : { ...split.from, assoc: -1 }
  const anchor: CommentAnchor = { ...split, to, entry: 'module' }
  const ranges = resolveAnchorRanges(editor, anchor)
  return { anchor, anchorText: getAnchorText(editor.state.doc, ranges, ' ', anchor) }
}
