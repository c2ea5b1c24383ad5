import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * Chromium now and then refuses a selection in a shadow root after a card was dropped. ProseMirror throws then in the
 * middle of its update, and plugins such as the Yjs binding would not hear of the change until the next one.
 */
export const RefusedSelection = Extension.create({
  name: 'refusedSelection',
  addProseMirrorPlugins: () => [
    new Plugin({
      view(view) {
        // Wraps the private EditorView.domSel.sync: check when upgrading prosemirror-view.
        const { domSel } = view as unknown as { domSel: { sync(force?: boolean): void } }
        const { sync } = domSel
        if (Object.hasOwn(domSel, 'sync')) return {}
        domSel.sync = force => {
          try {
            sync.call(domSel, force)
          } catch (error) {
            if (!(error instanceof DOMException)) throw error
            console.warn('[selection]', error)
          }
        }
        return {}
      },
    }),
  ],
})
