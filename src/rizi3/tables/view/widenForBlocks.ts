import type { EditorState, Transaction } from '@tiptap/pm/state'
import { cellAround } from '@tiptap/pm/tables'
import type { LocalChange } from '../../editing/yjs/repairDocument.ts'
import { tableAt } from '../operations/resolveTable.ts'
import { minCellWidthForNode, setColumnWidth } from './columnWidths.ts'

/** Widens a column, never narrows it, for a block that is put into it and needs more room, such as a file card. */
export function widenForBlocks(state: EditorState, change?: LocalChange): Transaction | null {
  const { doc, tr } = state
  for (const { newRange } of change?.ranges ?? []) {
    doc.nodesBetween(newRange.from, newRange.to, (node, pos) => {
      const width = pos >= newRange.from ? minCellWidthForNode(node.type.name) : 0
      const $cell = width ? cellAround(doc.resolve(pos + 1)) : null
      const table = $cell && tableAt(tr.doc, $cell.before(-1))
      if (!table) return !node.isTextblock
      const { right } = table.map.findCell($cell.pos - table.start)
      const widths: number[] = $cell.nodeAfter!.attrs.colwidth ?? []
      const missing = width - widths.reduce((sum, each) => sum + each, 0)
      if (missing > 0) setColumnWidth(tr, table, right - 1, (widths.at(-1) ?? 0) + missing)
      return false
    })
  }
  return tr
}
