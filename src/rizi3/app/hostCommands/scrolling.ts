import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import {
  isCommentAnchor,
  isValidAnchorRange,
  resolveCommentAnchor,
} from '../../collab/anchors/commentAnchor.ts'
import { positionInId } from '../../editing/headings/headingOutline.ts'
import { findNodePosition } from '../../editing/selection/findNodePosition.ts'
import { type ScrollTarget, showBlock } from '../../editing/view/showBlock.ts'

/** Where the host wants to be: at an end of the memo, or at an anchor that it was given before. */
export function resolveScrollTarget(
  editor: Editor,
  { position, anchor }: Record<string, unknown>,
): ScrollTarget | null {
  const { doc } = editor.state
  if (position === 'start') return { pos: 0, blockPos: 0, flash: false }
  if (position === 'end') {
    const { size } = doc.content
    return { pos: size, blockPos: Math.max(0, size - (doc.lastChild?.nodeSize ?? 0)), flash: false }
  }
  const range = isCommentAnchor(anchor) ? resolveCommentAnchor(editor, anchor) : null
  return isValidAnchorRange(range, editor)
    ? { pos: range.from, blockPos: topBlockAt(doc, range.from), flash: true }
    : null
}

export function scrollToPosition(editor: Editor, payload: Record<string, unknown>) {
  const target = resolveScrollTarget(editor, payload)
  if (target) showBlock(editor, target, payload.position === 'end' ? 'end' : 'start')
}

/** Leads to a heading, by its block id or the id that the outline made of its position. */
export function scrollToHeading(editor: Editor, id: string) {
  const pos = findHeading(editor, id)
  if (pos !== null) showBlock(editor, { pos, blockPos: pos, flash: true }, 'start')
}

function findHeading(editor: Editor, id: string): number | null {
  const named = findNodePosition({ editor, nodePos: positionInId(id) })
  const isHeading = (node: Node) => node.type.name === 'heading'
  if (named && isHeading(named.node)) return named.pos
  let found: number | null = null
  editor.state.doc.descendants((node, at) => {
    if (found === null && isHeading(node) && node.attrs.id === id) found = at
    return found === null
  })
  return found
}

function topBlockAt(doc: Node, position: number): number {
  const $position = doc.resolve(position)
  return $position.depth ? $position.before(1) : position
}
