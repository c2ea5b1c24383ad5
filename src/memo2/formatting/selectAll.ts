import type Quill from 'quill/core.js'

const ANCHOR = '\u200b'

/** Selects the whole memo. */
export function nativeSelectAll(editor: Quill): void {
  const [first] = editor.getContents(0, 1).ops
  if (typeof first?.insert !== 'object' || !editor.isEnabled()) {
    selectAllMemoContent(editor)
    return
  }
  // The selection needs a text to start in. It becomes part of the memo, like everything on the screen.
  editor.insertText(0, ANCHOR, 'user')
  setTimeout(() => selectAllMemoContent(editor), 50)
}

function selectAllMemoContent(editor: Quill) {
  editor.focus({ preventScroll: true })
  editor.setSelection(0, editor.getLength() - 1)
  setTimeout(() => {
    // The user may have gone on already.
    if (!editor.getSelection()?.length) return
    const selected = document.getSelection()?.toString() ?? ''
    if (!selected.trim()) forceMemoDomSelection(editor)
    else
      console.log('DOM selection verified:', selected.length > 50 ? `${selected.slice(0, 50)}...` : selected)
  }, 10)
}

/** Selects what is on the screen, where the editor's own way selects nothing. */
function forceMemoDomSelection(editor: Quill) {
  document.getSelection()?.selectAllChildren(editor.root)
  console.log('Forced DOM selection applied')
}
