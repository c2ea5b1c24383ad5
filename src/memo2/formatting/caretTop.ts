import type Quill from 'quill/core.js'

/** How far the lower end of the caret is below the top of the memo, in CSS pixels; 0 without a caret. */
export function getMemoCaretTop(editor: Quill): number {
  const range = editor.getSelection()
  const caret = range && editor.selection.getBounds(range.index, range.length)
  return caret ? caret.bottom - editor.root.getBoundingClientRect().top : 0
}
