import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { removeLine } from './changeLines.ts'
import { deleteTable } from './deleteTable.ts'
import { type LineOrientation, lineCount, resolveTable, tableAt } from './resolveTable.ts'

/** Deletes the lines, or the whole table when they are all it has. Comments follow what was "cut" to where it is pasted. */
export function deleteLines(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: readonly number[],
  uiEvent?: 'cut',
): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  if (!table) return false
  const count = lineCount(table, orientation)
  const fromLast = [...new Set(indices)].sort((one, other) => other - one)
  if (!fromLast.length || fromLast.some(index => !(index >= 0 && index < count))) return false
  if (fromLast.length === count) return deleteTable(editor, table.pos, uiEvent)
  const { tr } = editor.state
  for (const index of fromLast) removeLine(tr, tableAt(tr.doc, table.pos)!, { orientation, index })
  // Whole columns that were selected would leave their neighbours selected, and the next letter would replace those.
  if (tr.selection instanceof CellSelection) tr.setSelection(Selection.near(tr.selection.$anchorCell))
  // Behind the last line, the caret would go on below the table, or in the next row.
  const $place = tr.doc.resolve(tr.mapping.map(editor.state.selection.head))
  if (/^table(Row)?$/.test($place.parent.type.name) && !$place.nodeAfter)
    tr.setSelection(Selection.near($place, -1))
  // The next Delete would take a selected card in that cell.
  if (tr.selection instanceof NodeSelection) writeOnBehind(tr, tr.selection.to)
  editor.view.dispatch(tr.setMeta('uiEvent', uiEvent))
  return true
}
