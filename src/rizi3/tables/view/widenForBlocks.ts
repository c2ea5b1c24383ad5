import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { cellAround } from '@tiptap/pm/tables'
import type { LocalChange } from '../../editing/yjs/repairDocument.ts'
import { tableAt } from '../operations/resolveTable.ts'
import { minCellWidthForNode, setColumnWidth } from './columnWidths.ts'

/** The padding of a cell with some room to spare, in px. */
const PADDING = 28

/**
 * Widens a column, never narrows it, for what is put into it and needs more room: a block such as a file card, or a
 * mention, whose name would be cut into lines.
 */
export function widenForBlocks(state: EditorState, change?: LocalChange): Transaction | null {
  const { doc, tr } = state
  for (const { newRange } of change?.ranges ?? []) {
    doc.nodesBetween(newRange.from, newRange.to, (node, pos) => {
      const width = pos >= newRange.from ? widthFor(node) : 0
      const $cell = width ? cellAround(doc.resolve(pos + 1)) : null
      const table = $cell && tableAt(tr.doc, $cell.before(-1))
      if (!table) return true
      const { right } = table.map.findCell($cell.pos - table.start)
      const widths: number[] = tr.doc.nodeAt($cell.pos)!.attrs.colwidth ?? []
      const missing = width - widths.reduce((sum, each) => sum + each, 0)
      if (missing > 0) setColumnWidth(tr, table, right - 1, (widths.at(-1) ?? 0) + missing)
      return false
    })
  }
  return tr
}

function widthFor({ type, attrs }: Node): number {
  return type.name === 'mention' ? PADDING + textWidth(`@${attrs.label}`) : minCellWidthForNode(type.name)
}

/** About as wide as the text is drawn. Measured, it would differ from one device to the next. */
function textWidth(text: string): number {
  return [...text].reduce((width, sign) => width + (sign > '\u2e7f' || sign === '@' ? 16 : 9), 0)
}
