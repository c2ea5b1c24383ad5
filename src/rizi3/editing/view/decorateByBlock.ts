import type { Node } from '@tiptap/pm/model'
import { type Decoration, DecorationSet } from '@tiptap/pm/view'

/**
 * Decorations of a whole memo at the cost of one block: the view asks for those inside a block only when it draws it, and
 * nothing has to be moved along with every letter. `inside` gives them by their place in the block's content; give the
 * same set for the same block, and the block isn't drawn again.
 *
 * The framework's own set is made anew at each change, and looks through all decorations for every block.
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
