import type { ResolvedPos } from '@tiptap/pm/model'
import { cellAround, TableMap } from '@tiptap/pm/tables'

export interface Span {
  colspan: number
  rowspan: number
}

/**
 * The id of the cell that the cell around a position was merged into: the one that now reaches over its place. `spanOf`
 * gives what a cell spans now, and null once it is gone.
 */
export function mergedCell($pos: ResolvedPos, spanOf: (id: string) => Span | null): string | null {
  const $cell = cellAround($pos)
  if (!$cell) return null
  const table = $cell.node(-1)
  const map = TableMap.get(table)
  const { top, left } = map.findCell($cell.pos - $cell.start(-1))
  for (const at of new Set(map.map.filter(Boolean))) {
    const { id } = table.nodeAt(at)!.attrs
    const span = id && spanOf(id)
    const first = map.findCell(at)
    const [down, right] = [top - first.top, left - first.left]
    if (span && down >= 0 && right >= 0 && down < span.rowspan && right < span.colspan) return id
  }
  return null
}
