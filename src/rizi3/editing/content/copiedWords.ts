import { Extension } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { AllSelection, Plugin } from '@tiptap/pm/state'

/**
 * Words are copied and dragged as text. ProseMirror takes the list, quote, heading or code around them along, which only a whole
 * line shall bring into an empty one.
 */
export const CopiedWords = Extension.create({
  name: 'copiedWords',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        transformCopied(slice, { state: { selection } }) {
          const line = slice.content.childCount === 1 ? slice.content.firstChild! : null
          // "Select all" takes the line itself, which would part the one where it is pasted. Words alone wouldn't stay centred.
          if (selection instanceof AllSelection && line?.isTextblock && !line.attrs.textAlign)
            return Slice.maxOpen(slice.content)
          const { size } = selection.$from.parent.content
          return lineOfWords(slice)?.content.size === size ? slice : asText(slice)
        },
        transformPasted: (slice, { state, dragging }) =>
          dragging || state.selection.$to.nodeAfter?.isInline ? asText(slice) : slice,
      },
    }),
  ],
})

function asText(slice: Slice): Slice {
  const line = lineOfWords(slice)
  // Lines of code stay together.
  if (!line || line.textContent.includes('\n')) return slice
  return new Slice(Fragment.from(line.type.schema.nodes.paragraph.create(null, line.content)), 1, 1)
}

/** The line of which a slice holds words, if it holds nothing else. */
function lineOfWords({ content, openStart, openEnd }: Slice): Node | null {
  let inner = content
  for (let depth = Math.min(openStart, openEnd); depth > 0 && inner.childCount === 1; depth--) {
    const node = inner.firstChild!
    if (node.isTextblock) return node
    inner = node.content
  }
  return null
}
