import type { Editor } from '@tiptap/core'
import { AllSelection, type EditorState, Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection, cellAround, TableMap } from '@tiptap/pm/tables'

/** Select-all widens step by step: the text of the cell, the cell, all cells, the whole memo. */
export function selectAllInTable({ state, view }: Editor): boolean {
  const selection = widened(state)
  if (selection) view.dispatch(state.tr.setSelection(selection))
  return selection !== null
}

function widened({ doc, selection }: EditorState): Selection | null {
  if (selection instanceof CellSelection) {
    if (selection.isRowSelection() && selection.isColSelection()) return new AllSelection(doc)
    const start = selection.$anchorCell.start(-1)
    const { map } = TableMap.get(selection.$anchorCell.node(-1))
    return CellSelection.create(doc, start + map[0], start + map[map.length - 1])
  }
  const $cell = selection instanceof TextSelection ? cellAround(selection.$from) : null
  if (!$cell || selection.to > $cell.pos + $cell.nodeAfter!.nodeSize) return null
  const end = $cell.pos + $cell.nodeAfter!.nodeSize
  const first = Selection.findFrom(doc.resolve($cell.pos + 1), 1, true)
  const last = Selection.findFrom(doc.resolve(end - 1), -1, true)
  const hasText = $cell.nodeAfter!.textContent !== ''
  const isAllSelected = selection.from <= (first?.from ?? 0) && selection.to >= (last?.to ?? end)
  if (!first || !last || !hasText || isAllSelected) return new CellSelection($cell)
  return TextSelection.create(doc, first.from, last.to)
}
