import { CellSelection, cellAround, mergeCells } from '@tiptap/pm/tables'
import { TableCellsMerge, TableCellsSplit } from 'lucide-react'
import type { MemoAction } from '../../editing/features.ts'
import { isOnMergedCell } from '../operations/lineCells.ts'
import { splitCellAt } from '../operations/unmergeCellsInLine.ts'

/** Of these two, one at most can be done at a time. */
export const mergeCellsAction: MemoAction = {
  text: 'memo.table.merge.cells',
  icon: TableCellsMerge,
  isAllowed: ({ state }) => mergeCells(state),
  run: chain => chain.mergeCells(),
}

export const splitCellAction: MemoAction = {
  text: 'memo.table.split.cells',
  icon: TableCellsSplit,
  isAllowed: ({ state }) => isOnMergedCell(state),
  run: chain =>
    chain.command(({ tr }) => {
      const { selection } = tr
      const $cell = selection instanceof CellSelection ? selection.$anchorCell : cellAround(selection.$from)
      return $cell !== null && splitCellAt(tr, $cell.start(-1) - 1, $cell.pos)
    }),
}
