import { Extension } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'

/**
 * Writes the caret into the page again when something new stands before it, such as a colleague's block above the first line, or
 * a formula. Chromium goes on reporting the caret in its place, but writes the next letter before or into what is new.
 */
export const RewrittenCaret = Extension.create({
  name: 'rewrittenCaret',
  addProseMirrorPlugins: () => [
    new Plugin({
      view: () => ({
        update(view, before) {
          const { doc, selection } = view.state
          const isBehindText = selection.$from.nodeBefore?.isText
          if (doc === before.doc || !selection.empty || isBehindText || view.composing) return
          // Else a phone's menu for pasting would close with each letter that colleagues type.
          if (indexesOfCaret(view.state) === indexesOfCaret(before)) return
          // The private EditorView.domSel.sync, forced: check when upgrading prosemirror-view.
          const { domSel } = view as unknown as { domSel: { sync(force: boolean): void } }
          domSel.sync(true)
        },
      }),
    }),
  ],
})

/** Which child it stands in or before, from the document down to its line. */
function indexesOfCaret({ selection: { $from } }: EditorState): string {
  return Array.from({ length: $from.depth + 1 }, (_, depth) => $from.index(depth)).join()
}
