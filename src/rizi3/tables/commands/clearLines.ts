import type { Editor } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { tableNodeTypes } from '@tiptap/pm/tables'
import { TABLE_CELL_ATTR_RESET } from '../model/cellAttributes.ts'
import { cellsOfLines } from '../operations/cellsOfLines.ts'
import { type LineOrientation, tableAt } from '../operations/resolveTable.ts'

interface Lines {
  tablePos: number
  orientation: LineOrientation
  indices: readonly number[]
}

/** Empties the cells of the lines. With `resetAttrs`, what was in them takes its colour and alignment along. */
export function clearLines(
  editor: Editor,
  { tablePos, orientation, indices }: Lines,
  { resetAttrs = false } = {},
): boolean {
  const { doc, tr, schema } = editor.state
  const table = editor.isEditable ? tableAt(doc, tablePos) : null
  if (!table) return false
  const empty = tableNodeTypes(schema).cell.createAndFill()!.content
  for (const cell of cellsOfLines(table, orientation, indices).sort((one, other) => other - one)) {
    const { content, attrs } = table.node.nodeAt(cell)!
    const from = table.start + cell + 1
    // They differ in the id of their paragraph.
    if (content.size === empty.size && content.firstChild!.type === empty.firstChild!.type) continue
    tr.replace(from, from + content.size, new Slice(empty, 0, 0))
    if (resetAttrs) tr.setNodeMarkup(from - 1, null, { ...attrs, ...TABLE_CELL_ATTR_RESET })
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}
