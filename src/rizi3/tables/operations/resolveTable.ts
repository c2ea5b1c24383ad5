import type { Editor } from '@tiptap/core'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { CellSelection, findTable, TableMap } from '@tiptap/pm/tables'

/** A line of a table is a row or a column. Elsewhere in the memo, it is a line of text. */
export type LineOrientation = 'row' | 'column'

/** A row or column of a table, counted from 0. */
export interface TableLine {
  orientation: LineOrientation
  index: number
}

export interface TableInfo {
  node: Node
  /** Position of the table node. */
  pos: number
  /** Start of its content. */
  start: number
  depth: number
  map: TableMap
}

/**
 * The table at the position, or else the one around the selection. Null while the table lacks cells, in the moment before
 * concurrent row and column edits are repaired.
 */
export function resolveTable(
  editor: Pick<Editor, 'state'> | null | undefined,
  tablePos?: number | null,
): TableInfo | null {
  if (!editor) return null
  const { doc, selection } = editor.state
  if (typeof tablePos === 'number') {
    const table = tableAt(doc, tablePos)
    if (table) return table
  }
  const around = findTable(selection.$from)
  return around && tableAt(doc, around.pos)
}

export function tableAt(doc: Node, pos: number): TableInfo | null {
  const node = pos >= 0 && pos < doc.content.size ? doc.nodeAt(pos) : null
  if (node?.type.spec.tableRole !== 'table') return null
  const map = TableMap.get(node)
  if (isUneven(map)) return null
  return { node, pos, start: pos + 1, depth: doc.resolve(pos).depth + 1, map }
}

/** Whether rows lack cells, or cells cover each other. */
export function isUneven({ problems }: TableMap): boolean {
  return problems?.some(({ type }) => type !== 'colwidth mismatch') ?? false
}

/** The line that an action is meant for: the named one, or else the selected one. */
export function resolveLineTarget(
  editor: Editor | null | undefined,
  index?: number,
  orientation?: LineOrientation,
  tablePos?: number | null,
): TableLine | null {
  if (typeof index === 'number' && orientation) return { orientation, index }
  const selection = editor?.state.selection
  if (!resolveTable(editor, tablePos) || !(selection instanceof CellSelection)) return null
  const { top, bottom, left, right } = selectedCells(selection)
  if (bottom - top === 1) return { orientation: 'row', index: top }
  if (right - left === 1) return { orientation: 'column', index: left }
  return null
}

/** The rectangle of a cell selection in its table. */
export function selectedCells({ $anchorCell, $headCell }: CellSelection) {
  const start = $anchorCell.start(-1)
  return TableMap.get($anchorCell.node(-1)).rectBetween($anchorCell.pos - start, $headCell.pos - start)
}

export function lineCount({ map }: Pick<TableInfo, 'map'>, orientation: LineOrientation): number {
  return orientation === 'row' ? map.height : map.width
}

/** For each place of a line, the offset in the table of the cell that covers it. */
export function slotsOfLine({ map }: Pick<TableInfo, 'map'>, { orientation, index }: TableLine): number[] {
  if (orientation === 'row') return map.map.slice(index * map.width, (index + 1) * map.width)
  return Array.from({ length: map.height }, (_, row) => map.map[row * map.width + index])
}

/** Whether every cell of the first row, or of the first column, is a header cell. */
export function hasHeaderLine({ node, map }: TableInfo, orientation: LineOrientation): boolean {
  return slotsOfLine({ map }, { orientation, index: 0 }).every(
    cell => node.nodeAt(cell)?.type.spec.tableRole === 'header_cell',
  )
}

export function isPosInTableCell($pos: ResolvedPos): boolean {
  for (let depth = $pos.depth; depth >= 0; depth--) {
    if (['cell', 'header_cell'].includes($pos.node(depth).type.spec.tableRole)) return true
  }
  return false
}
