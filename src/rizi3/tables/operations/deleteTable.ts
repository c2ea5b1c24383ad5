import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { tableAt } from './resolveTable.ts'

/** Deletes a table. The user writes on in an empty line in its place. */
export function deleteTable(editor: Editor, tablePos: number, uiEvent?: 'cut'): boolean {
  const { doc, tr, schema } = editor.state
  const table = editor.isEditable ? tableAt(doc, tablePos) : null
  if (!table) return false
  tr.replaceWith(tablePos, tablePos + table.node.nodeSize, schema.nodes.paragraph.create())
  tr.setSelection(TextSelection.create(tr.doc, tablePos + 1))
    .scrollIntoView()
    .setMeta('uiEvent', uiEvent)
  asOneUndoStep(editor, () => editor.view.dispatch(tr))
  return true
}
