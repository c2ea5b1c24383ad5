import type { Command } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'

/**
 * Lets a command that turns lines into a block of this type and back do so in every selected cell of a table. By itself it
 * sees only the cell in which the selection ends. Cells that are such a block already stay, unless all of them are.
 */
export const inEachCell =
  (type: string, toggle: Command): Command =>
  props => {
    const { tr, chain } = props
    const { selection } = tr
    if (!(selection instanceof CellSelection)) return toggle(props)
    const cells = selection.ranges.map(({ $from, $to }) => ({
      $from,
      $to,
      isDone: $from.parent.children.every(block => block.type.name === type),
    }))
    const isAllDone = cells.every(cell => cell.isDone)
    const earlier = tr.mapping.maps.length
    const now = (position: number) => tr.mapping.slice(earlier).map(position)

    let isChanged = false
    for (const { $from, $to, isDone } of cells) {
      if (isDone !== isAllDone) continue
      const [$start, $end] = [$from, $to].map(({ pos }) => tr.doc.resolve(now(pos)))
      tr.setSelection(TextSelection.between($start, $end))
      isChanged = chain().command(toggle).run() || isChanged
    }
    const { $anchorCell, $headCell } = selection
    tr.setSelection(CellSelection.create(tr.doc, now($anchorCell.pos), now($headCell.pos)))
    return isChanged
  }
