import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/** Keeps what is selected when there is nothing to paste: ProseMirror would delete it, and tables would empty their cells. */
export const EmptyPaste = Extension.create({
  name: 'emptyPaste',
  // After the handlers that read the clipboard themselves, such as for files, and before those of tables.
  priority: 900,
  addProseMirrorPlugins: () => [
    new Plugin({ props: { handlePaste: (_view, _event, slice) => slice.size === 0 } }),
  ],
})
