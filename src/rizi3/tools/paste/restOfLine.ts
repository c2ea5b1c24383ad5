import { Extension } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/**
 * Keeps the rest of a line below a table or columns that are pasted or dropped amid it. Where the copied text ends in
 * them, ProseMirror would move the rest in there.
 */
export const RestOfLine = Extension.create({
  name: 'restOfLine',
  // After the filters that take tables and columns away where they can't be.
  priority: 1,
  addProseMirrorPlugins: () => [new Plugin({ props: { transformPasted: closeEnd } })],
})

/** Text that was copied within one cell stays open: it goes on in the line. */
function closeEnd(slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  let outermost: number | undefined
  let isWithinOne = true
  let inner = content
  for (let depth = 0; depth < openEnd; depth++) {
    isWithinOne &&= inner.childCount === 1
    const node = inner.lastChild!
    if (node.type.spec.isolating) {
      outermost ??= depth
      if (!isWithinOne) return new Slice(content, openStart, outermost)
    }
    inner = node.content
  }
  return slice
}
