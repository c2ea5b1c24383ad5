import type { Node } from '@tiptap/pm/model'
import { type Decoration, DecorationSet } from '@tiptap/pm/view'

/**
 * A DecorationSet for a whole memo that is computed block by block, when ProseMirror renders the block. Nothing is mapped
 * at a keystroke. `inside` returns the decorations of a block, by their positions in its content. If it returns the same
 * set for the same block, the block isn't rendered again.
 *
 * This implements the internal interface of DecorationSet: check when upgrading prosemirror-view.
 */
export function decorateByBlock(
  onBlocks: readonly Decoration[],
  inside: (block: Node, position: number) => DecorationSet,
): DecorationSet {
  const set: DecorationSet = Object.create(DecorationSet.prototype, {
    local: { value: onBlocks },
    // Only looked at to tell the set from an empty one.
    children: { value: [inside] },
    eq: { value: (other: unknown) => other === set },
    forChild: { value: (position: number, block: Node) => inside(block, position) },
  })
  return set
}
