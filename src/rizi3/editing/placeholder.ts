import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

export interface PlaceholderOptions {
  /** Stands in an empty document. */
  text: () => string
  showsWhenReadOnly: boolean
}

/**
 * Shows what an empty line is for: an invitation in an empty document, the level in an empty heading. It looks at the
 * caret's block only; the framework's own placeholder asks whether the document was empty before the change.
 */
export const Placeholder = Extension.create<PlaceholderOptions>({
  name: 'placeholder',

  addOptions: () => ({ text: () => '', showsWhenReadOnly: false }),

  addProseMirrorPlugins() {
    const { editor, options } = this
    return [
      new Plugin({
        props: {
          decorations({ doc, selection }) {
            if (!editor.isEditable && !options.showsWhenReadOnly) return null
            const { $anchor } = selection
            const block = $anchor.parent
            if (!block.isTextblock || block.content.size > 0) return null
            const isHeading = block.type.name === 'heading'
            const text = isHeading
              ? `Heading ${block.attrs.level}`
              : doc.childCount === 1 && doc.firstChild === block
                ? options.text()
                : ''
            if (!text) return null
            const start = $anchor.before()
            return DecorationSet.create(doc, [
              Decoration.node(start, start + block.nodeSize, { class: 'is-empty', 'data-placeholder': text }),
            ])
          },
        },
      }),
    ]
  },
})
