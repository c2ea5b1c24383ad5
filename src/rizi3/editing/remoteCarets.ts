/*
 * Bundles two plugins in one extension: the first draws the carets and selections of others from
 * the document's presence, the second lines up their labels after view updates.
 */
import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { yCursorPlugin } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'
import { alignCaretLabels, renderCaret, renderSelection } from './caretRenderers.ts'
import { presenceIn } from './sharedDocument.ts'

/** Shows where the others in a shared document are, and tells them where this person is. */
export function remoteCarets(document: Y.Doc) {
  return Extension.create({
    name: 'collaborationCaret',
    addProseMirrorPlugins: () => [
      yCursorPlugin(presenceIn(document), { cursorBuilder: renderCaret, selectionBuilder: renderSelection }),
      new Plugin({
        view(view) {
          let frame = 0
          return {
            update() {
              cancelAnimationFrame(frame)
              // Updates that come before the next frame replace one another's request, so the
              // labels are aligned once.
              frame = requestAnimationFrame(() => alignCaretLabels(view))
            },
            destroy: () => cancelAnimationFrame(frame),
          }
        },
      }),
    ],
  })
}
