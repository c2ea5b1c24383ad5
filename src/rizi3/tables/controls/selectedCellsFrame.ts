import type { Editor } from '@tiptap/core'
import { CellSelection } from '@tiptap/pm/tables'

/** The frame of the table whose cells are selected. */
export function frameOfSelectedCells({ state, view, isDestroyed }: Editor): HTMLElement | null {
  const { selection } = state
  if (isDestroyed || !(selection instanceof CellSelection)) return null
  const dom = view.nodeDOM(selection.$anchorCell.start(-1) - 1)
  return dom instanceof HTMLElement ? dom : null
}
