import type { Editor } from '@tiptap/core'

/** Empties every block that holds nothing but blanks, so that it shows its placeholder and takes its keys. */
export function normalizeWhitespaceBlocks(editor: Editor) {
  if (editor.isDestroyed || !editor.isEditable) return
  const blanks: { from: number; to: number }[] = []
  editor.state.doc.descendants((node, position) => {
    if (!node.isTextblock) return true
    const isBlank = node.childCount > 0 && node.children.every(child => child.isText && !child.text?.trim())
    if (isBlank) blanks.push({ from: position + 1, to: position + node.nodeSize - 1 })
    return false
  })
  if (!blanks.length) return

  const transaction = editor.state.tr.setMeta('addToHistory', false)
  for (const { from, to } of blanks.reverse()) transaction.delete(from, to)
  editor.view.dispatch(transaction)
  console.log('[normalizeWhitespaceBlocks] cleaned', blanks.length, 'textblock(s)')
}
