import type { ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, Selection, SelectionRange, TextSelection, type Transaction } from '@tiptap/pm/state'
import { cellAround } from '@tiptap/pm/tables'

/**
 * Text that is selected over the edge of a cell, as by a finger. It has a range in each cell, as a CellSelection: whatever
 * deletes or replaces it empties cells, and leaves all of them in their columns. ProseMirror would join the first with the last.
 */
class TextAcrossCells extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    this.ranges = rangesBetween($anchor.min($head), $anchor.max($head))
  }

  override replace(tr: Transaction, content?: Slice) {
    super.replace(tr, content)
    if (!tr.selection.empty) tr.setSelection(Selection.near(tr.selection.$from))
  }

  override get $from() {
    return this.$anchor.min(this.$head)
  }

  override get $to() {
    return this.$anchor.max(this.$head)
  }
}

/**
 * A range in the first line, which gets what replaces the selection, one in the last, and between them one in each cell and in
 * the text around tables. A table that is selected as a whole is part of that text.
 */
function rangesBetween($from: ResolvedPos, $to: ResolvedPos): SelectionRange[] {
  const { doc } = $from
  const range = (start: number, end: number) => new SelectionRange(doc.resolve(start), doc.resolve(end))
  const from = $from.after()
  const to = $to.before()
  const between: SelectionRange[] = []
  const add = (start: number, end: number) => void (start < end && between.push(range(start, end)))
  let behindTable = from
  doc.nodesBetween(from, to, (node, position) => {
    const end = position + node.nodeSize
    const role = node.type.spec.tableRole
    const isCell = role === 'cell' || role === 'header_cell'
    const isPartOfTable = role === 'table' && (from > position || to < end)
    if (isCell) add(Math.max(from, position + 1), Math.min(to, end - 1))
    else if (isPartOfTable) {
      add(behindTable, position)
      behindTable = end
    }
    return !isCell && (role !== 'table' || isPartOfTable)
  })
  add(behindTable, to)
  return [range($from.pos, $from.end()), ...between, range($to.start(), $to.pos)]
}

/** Makes every text selection that crosses the edge of a cell a `TextAcrossCells`. */
export function textAcrossCells(): Plugin {
  return new Plugin({
    appendTransaction(_transactions, _before, { selection, tr }) {
      if (!(selection instanceof TextSelection) || selection instanceof TextAcrossCells) return null
      const { $anchor, $head, empty } = selection
      if (empty || cellAround($anchor)?.pos === cellAround($head)?.pos) return null
      return tr.setSelection(new TextAcrossCells($anchor, $head))
    },
  })
}
