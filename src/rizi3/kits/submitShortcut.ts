import { type Editor, Extension } from '@tiptap/core'

const handlers = new WeakMap<Editor, () => void>()

/** Sends what is written with Mod-Enter, once the editor's owner has said how. */
export const SubmitShortcut = Extension.create({
  name: 'submitShortcut',

  addKeyboardShortcuts: () => ({
    'Mod-Enter': ({ editor }) => {
      const submit = handlers.get(editor)
      submit?.()
      return submit !== undefined
    },
  }),
})

/** Says what the submit shortcut does in this editor from now on; null for nothing. */
export function setSubmitShortcutHandler(editor: Editor, submit: (() => void) | null) {
  if (submit) handlers.set(editor, submit)
  else handlers.delete(editor)
}
