import { Extension } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Writes the caret into the page again where Chromium would write the next letter elsewhere: when something new stands before
 * it, such as a colleague's block above the first line, or a formula; and when a composition is cancelled, as Chromium finds the
 * caret's place by counting letters then, also those in a formula or beside a checkbox.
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
          writeCaret(view)
        },
      }),
      props: {
        handleDOMEvents: {
          compositionend: (view, { data }) => void (data || writeCaret(view)),
        },
      },
    }),
  ],
})

/** Calls the private EditorView.domSel.sync, forced: check when upgrading prosemirror-view. */
function writeCaret(view: EditorView) {
  const { domSel } = view as unknown as { domSel: { sync(force: boolean): void } }
  domSel.sync(true)
}

/** Which child it stands in or before, from the document down to its line. */
function indexesOfCaret({ selection: { $from } }: EditorState): string {
  return Array.from({ length: $from.depth + 1 }, (_, depth) => $from.index(depth)).join()
}
