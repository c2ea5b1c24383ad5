import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'

/** Puts the caret where writing can go on after what is selected. At the end of the memo it adds a line for that. */
export function moveCaretAfterSelection({ state, view }: Editor): boolean {
  const { doc, selection, schema, tr } = state
  const next = Selection.findFrom(selection.$to, 1, true)
  if (!next && !schema.nodes.paragraph) {
    console.warn('No paragraph node type found in schema.')
    return false
  }
  if (!next) tr.insert(doc.content.size, schema.nodes.paragraph.create())
  view.dispatch(tr.setSelection(next ?? Selection.atEnd(tr.doc)).scrollIntoView())
  return true
}
