import type { Editor } from '@tiptap/core'

/** Adds an empty line behind what is selected. */
export function insertParagraphAfterSelection(editor: Editor): boolean {
  return editor.chain().insertContentAt(editor.state.selection.to, { type: 'paragraph' }).focus().run()
}
