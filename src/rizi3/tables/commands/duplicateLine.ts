import type { Editor } from '@tiptap/core'
import { insertLine, isBelowLimit } from '../operations/insertLine.ts'
import { isMerged } from '../operations/lineCells.ts'
import { type LineOrientation, lineCount, slotsOfLine, tableAt } from '../operations/resolveTable.ts'
import { selectWholeLine } from '../operations/selectCells.ts'

/** Puts a copy of a row below it, or of a column to its right. Refuses where that would cut a merged cell. */
export function duplicateTableLine(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
): boolean {
  const { doc, tr } = editor.state
  const table = editor.isEditable ? tableAt(doc, tablePos) : null
  if (!table || !(index >= 0 && index < lineCount(table, orientation))) return false
  const sources = slotsOfLine(table, { orientation, index }).map(cell => table.node.nodeAt(cell)!)
  if (sources.some(isMerged) || !isBelowLimit(table, orientation)) return false

  const line = { orientation, index: index + 1 }
  insertLine(tr, table, line)
  const grown = tableAt(tr.doc, tablePos)!
  // From the last, so that the places of the others hold.
  const copies = slotsOfLine(grown, line).map((cell, at) => ({ cell, source: sources[at] }))
  for (const { cell, source } of copies.reverse()) {
    const from = grown.start + cell
    const { type, nodeSize } = tr.doc.nodeAt(from)!
    const copy = type.create({ ...source.attrs, id: null }, source.content, source.marks)
    tr.replaceWith(from, from + nodeSize, copy)
  }
  editor.view.dispatch(tr)
  selectWholeLine(editor, orientation, line.index, tablePos)
  return true
}
