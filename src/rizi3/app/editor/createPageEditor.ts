import { Editor, type EditorOptions, extensions as tiptapExtensions } from '@tiptap/core'
import { createContentComponent } from '@tiptap/react'
import { copiedText } from '../../editing/content/leafText.ts'
import { guardNodeViews } from '../../editing/view/guardNodeViews.ts'

/**
 * Tiptap's keys, without its plugin `clearDocument`. That one makes plain lines of selected empty lines whenever they are all of
 * a memo, also right after they were made headings, and takes turns with `BlockIds` for ever.
 */
const Keymap = tiptapExtensions.Keymap.extend({
  addProseMirrorPlugins() {
    return this.parent!().filter(plugin => !plugin.spec.appendTransaction)
  },
})

/** An editor for `MemoContent`: its blocks may be drawn by components, its styles are those of the style root. */
export function createPageEditor(options: Partial<EditorOptions>): Editor {
  return new Editor({
    ...options,
    // The first ones' keys come last.
    extensions: [Keymap, ...(options.extensions ?? [])],
    injectCSS: false,
    // Pasted Markdown has a parser of its own. These rules would look for more in what it left as text.
    enablePasteRules: ['link'],
    enableCoreExtensions: {
      // It goes through every change to tell of what was deleted, and nobody listens.
      delete: false,
      // It starts a line for every list and item, too.
      clipboardTextSerializer: false,
      keymap: false,
    },
    editorProps: {
      ...options.editorProps,
      clipboardTextSerializer: ({ content }) => copiedText(content),
    },
    // Also for reading only: else a click leaves the focus, and with it all keys, to the page around.
    coreExtensionOptions: { tabindex: { value: '0' } },
    onBeforeCreate: ({ editor }) => {
      Object.assign(editor, { contentComponent: createContentComponent() })
      // Tiptap's getter collects the attributes of all extensions, once for each node view.
      const { extensionManager } = editor
      Object.defineProperty(extensionManager, 'attributes', { value: extensionManager.attributes })
      const { nodeViews } = extensionManager
      Object.defineProperty(extensionManager, 'nodeViews', { value: guardNodeViews(nodeViews) })
    },
  })
}
