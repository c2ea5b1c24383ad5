import { Extension } from '@tiptap/core'

/** Redo never undoes: with Caps Lock on, ProseMirror tries the same key without Shift where nothing is left to redo. */
export const RedoKey = Extension.create({
  name: 'redoKey',
  // Before the keys of Tiptap's Collaboration extension.
  priority: 1001,
  addKeyboardShortcuts: () => ({
    'Shift-Mod-z': ({ editor }) => {
      // Previews have no history.
      editor.commands.redo?.()
      return true
    },
  }),
})
