import { Editor, type EditorOptions } from '@tiptap/core'
import { createContentComponent } from '@tiptap/react'

/** An editor for `MemoContent`: its blocks may be drawn by components, its styles are those of the style root; copied text has one line for each block. */
export function createPageEditor(options: Partial<EditorOptions>): Editor {
  return new Editor({
    ...options,
    injectCSS: false,
    // It goes through every change to tell of what was deleted, and nobody listens.
    enableCoreExtensions: { delete: false },
    coreExtensionOptions: {
      clipboardTextSerializer: { blockSeparator: '\n' },
      // Also for reading only: else a click leaves the focus, and with it all keys, to the page around.
      tabindex: { value: '0' },
    },
    onBeforeCreate: ({ editor }) => {
      Object.assign(editor, { contentComponent: createContentComponent() })
    },
  })
}
