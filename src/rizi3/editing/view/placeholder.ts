import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { translate } from '../../shell/i18n.ts'

interface PlaceholderOptions {
  /** Stands in an empty document. */
  text: () => string
  /** Whether an empty heading says its level. */
  namesHeadings: boolean
  /** Whether that goes for headings inside of other blocks, too. */
  includesNested: boolean
  showsWhenReadOnly: boolean
}

/**
 * Shows a placeholder in the empty textblock at the caret: a hint in an empty document, the level in a heading. Tiptap's
 * own Placeholder checks whether the document was empty before the change.
 */
export const Placeholder = Extension.create<PlaceholderOptions>({
  name: 'placeholder',

  addOptions: () => ({
    text: () => translate('memo.write.something.down'),
    namesHeadings: true,
    includesNested: true,
    showsWhenReadOnly: false,
  }),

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
            if ($anchor.depth > 1 && !options.includesNested) return null
            const isHeading = options.namesHeadings && block.type.name === 'heading'
            const text = isHeading
              ? translate('memo.heading.level', { level: block.attrs.level })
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
