import type { EditorState } from '@tiptap/pm/state'
import { NodeSelection } from '@tiptap/pm/state'
import { blockType } from '../../editing/blockTypes.ts'

/** What the toolbar offers for a selection: everything, only copying and commenting, or nothing at all. */
export function toolbarKind({ selection, doc }: EditorState): 'full' | 'reduced' | null {
  if (selection.empty) return null
  if (selection instanceof NodeSelection && selection.node.isAtom) return null
  const { $from, $to } = selection
  for (const $edge of [$from, $to])
    for (let depth = $edge.depth; depth > 0; depth--)
      if (blockType($edge.node(depth).type.name)?.hasOwnTools) return null

  let hasText = false
  let hasBlocks = false
  for (const range of selection.ranges)
    doc.nodesBetween(range.$from.pos, range.$to.pos, node => {
      if (node.isTextblock && !node.type.spec.code) hasText = true
      if (node.isBlock && node.isAtom) hasBlocks = true
      return !hasText
    })
  return hasText ? 'full' : hasBlocks ? 'reduced' : null
}
