import { Extension } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'

/** Makes text of pasted people and memos where another organisation reads along. */
export const CrossOrgInsertGuard = Extension.create({
  name: 'crossOrgInsertGuard',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        // What is moved within the memo stays what it is.
        transformPasted: (slice, { dragging }) =>
          isCrossOrgDocument() && !dragging?.move
            ? new Slice(withoutReferences(slice.content), slice.openStart, slice.openEnd)
            : slice,
      },
    }),
  ],
})

export function withoutReferences(content: Fragment): Fragment {
  const nodes: Node[] = []
  content.forEach(node => {
    const { schema, name } = node.type
    if (name === 'mention') nodes.push(schema.text(`@${node.attrs.label}`))
    else if (name === 'memoBlot' || name === 'memoLinkBlot') {
      const title = node.attrs.title ? schema.text(node.attrs.title) : null
      if (node.isInline) nodes.push(...(title ? [title] : []))
      // A quote, column or cell must not become empty: the whole of it would be invalid.
      else if (title || content.childCount === 1) nodes.push(schema.nodes.paragraph.create(null, title))
    } else nodes.push(node.isLeaf ? node : node.copy(withoutReferences(node.content)))
  })
  return Fragment.from(nodes)
}
