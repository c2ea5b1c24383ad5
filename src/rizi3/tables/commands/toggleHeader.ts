import type { Editor } from '@tiptap/core'
import { toggleHeader } from '@tiptap/pm/tables'
import { type LineOrientation, resolveTable } from '../operations/resolveTable.ts'
import { runOnCells } from '../operations/runOnCells.ts'

/** Makes the first row or column a header, or plain again. */
export function toggleTableHeader(editor: Editor, tablePos: number, orientation: LineOrientation): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  if (!table) return false
  const { tr, selection } = editor.state
  runOnCells(tr, [table.start + table.map.map[0]], toggleHeader(orientation))
  // Only types change, so the selection stays where it was.
  editor.view.dispatch(tr.setSelection(selection.map(tr.doc, tr.mapping)))
  return true
}
