import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * When a table comes before an empty line with the caret, whoever inserts it, Chromium goes on reporting the caret there, but
 * writes the next letter into the table, where ProseMirror doesn't read it. So it does before a new formula that begins a line.
 */
export const RewrittenCaret = Extension.create({
  name: 'rewrittenCaret',
  addProseMirrorPlugins: () => [
    new Plugin({
      view: () => ({
        update(view, { doc }) {
          const { $from, empty } = view.state.selection
          const isBehindText = !empty || $from.nodeBefore?.isText
          if (isBehindText || view.composing || view.state.doc === doc) return
          // The private EditorView.domSel.sync, forced: check when upgrading prosemirror-view.
          const { domSel } = view as unknown as { domSel: { sync(force: boolean): void } }
          domSel.sync(true)
        },
      }),
    }),
  ],
})
