import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import { isListItem } from '../commands/listItemAround.ts'

/**
 * Backspace at the start of a list item takes it out by one level. At the start of a later line of it, the line joins the
 * one above, and never leaves the list; what is no plain line is selected instead.
 */
export function listItemBackspace(editor: Editor): boolean {
  const { state, view } = editor
  const { empty, $from } = state.selection
  if (!empty || $from.parentOffset > 0 || $from.depth < 2) return false
  const item = $from.node(-1)
  const index = $from.index(-1)
  if (!isListItem(item.type.name)) return false
  if (index === 0) return editor.commands.liftListItem(item.type.name)

  const line = $from.parent
  const above = item.child(index - 1)
  const start = $from.before()
  const transaction = state.tr
  const startsWithBreak = line.firstChild?.type.name === 'hardBreak'
  if (line.type.name === 'paragraph' && !line.content.size) transaction.delete(start, start + line.nodeSize)
  else if (startsWithBreak) transaction.delete($from.pos, $from.pos + 1)
  else if (above.type.name === 'paragraph') transaction.join(start)

  if (above.type.name !== 'paragraph')
    transaction.setSelection(NodeSelection.create(transaction.doc, start - above.nodeSize))
  else if (!startsWithBreak) transaction.setSelection(Selection.near(transaction.doc.resolve(start - 1), -1))
  view.dispatch(transaction.scrollIntoView())
  return true
}
