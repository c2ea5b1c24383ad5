import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { removeLine } from './changeLines.ts'
import { deleteTable } from './deleteTable.ts'
import {
  type LineOrientation,
  lineCount,
  resolveLineTarget,
  resolveTable,
  type TableInfo,
  tableAt,
} from './resolveTable.ts'

export function deleteLineRange(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  from: number,
  to = from + 1,
  isCut?: boolean,
): boolean {
  const indices = Array.from({ length: Math.max(0, to - from) }, (_, at) => from + at)
  const table = resolveTable(editor, tablePos)
  return Boolean(table && removeLines(editor, table, orientation, indices, isCut))
}

/** Deletes the lines, or the whole table when they are all it has. */
export function deleteLines(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: readonly number[],
  isCut?: boolean,
): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  return Boolean(table && removeLines(editor, table, orientation, indices, isCut))
}

export function canDeleteRowOrColumn(
  editor: Editor | null | undefined,
  index?: number,
  orientation?: LineOrientation,
  tablePos?: number | null,
): boolean {
  if (!editor?.isEditable || !editor.schema.nodes.table) return false
  return Boolean(resolveTable(editor, tablePos) && resolveLineTarget(editor, index, orientation, tablePos))
}

interface DeletedLines {
  index?: number
  /** The first line that stays. */
  endIndex?: number
  orientation?: LineOrientation
  tablePos?: number | null
  isCut?: boolean
}

/** Deletes the named or selected line, or all up to `endIndex`. */
export function deleteRowOrColumn(
  editor: Editor | null | undefined,
  { index, endIndex, orientation, tablePos, isCut }: DeletedLines = {},
): boolean {
  if (!editor || !canDeleteRowOrColumn(editor, index, orientation, tablePos)) return false
  const table = resolveTable(editor, tablePos)!
  const line = resolveLineTarget(editor, index, orientation, tablePos)!
  return deleteLineRange(editor, table.pos, line.orientation, line.index, endIndex ?? line.index + 1, isCut)
}

function removeLines(
  editor: Editor,
  table: TableInfo,
  orientation: LineOrientation,
  indices: readonly number[],
  isCut?: boolean,
): boolean {
  const count = lineCount(table, orientation)
  const fromLast = [...new Set(indices)].sort((one, other) => other - one)
  if (!fromLast.length || fromLast.some(index => !(index >= 0 && index < count))) return false
  if (fromLast.length === count) return deleteTable(editor, table.pos)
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
  editor.view.dispatch(tr.setMeta('cut', isCut))
  return true
}
