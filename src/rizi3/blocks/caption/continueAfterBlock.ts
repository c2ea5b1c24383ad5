import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'

/** Goes on writing in the line below a block, which is made where there is none. Answers whether it could. */
export function continueAfterBlock(editor: Editor, getPos: () => number | undefined): boolean {
  const { state, view, schema } = editor
  const position = getPos() ?? -1
  const node = position >= 0 && position <= state.doc.content.size ? state.doc.nodeAt(position) : null
  if (!editor.isEditable || !node) return false
  const after = position + node.nodeSize
  const transaction = state.tr
  if (!state.doc.nodeAt(after)?.isTextblock) transaction.insert(after, schema.nodes.paragraph.create())
  transaction.setSelection(TextSelection.create(transaction.doc, after + 1))
  view.dispatch(transaction.scrollIntoView())
  view.focus()
  return true
}
