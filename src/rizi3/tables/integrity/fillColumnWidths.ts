import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import type { LocalChange } from '../../editing/yjs/repairDocument.ts'

/**
 * Gives every cell a width for each of its columns: the one it has, else the one that the column has in other cells, else
 * `fillerWidth`.
 */
export function fillColumnWidths(
  state: EditorState,
  fillerWidth: number,
  change?: LocalChange,
): Transaction | null {
  const { tr } = state
  const fill = (table: Node, pos: number) => {
    if (table.type.spec.tableRole !== 'table') return !table.isTextblock
    const map = TableMap.get(table)
    const cells = [...new Set(map.map)].filter(Boolean)
    const lacking = cells.filter(cell => !hasWidths(table.nodeAt(cell)!))
    if (!lacking.length) return false
    const widths = columnWidths(table, map)
    for (const cell of lacking) {
      const { attrs } = table.nodeAt(cell)!
      const left = map.colCount(cell)
      const colwidth = Array.from(
        { length: attrs.colspan },
        (_, at) => [attrs.colwidth?.[at], widths[left + at], fillerWidth].find(isWidth)!,
      )
      tr.setNodeAttribute(pos + 1 + cell, 'colwidth', colwidth)
    }
    return false
  }
  if (!change || bringsCells(state.doc, change)) state.doc.descendants(fill)
  return tr
}

function bringsCells(doc: Node, { ranges }: LocalChange): boolean {
  let isFound = false
  for (const { newRange } of ranges) {
    doc.nodesBetween(newRange.from, newRange.to, ({ type, isTextblock }, pos) => {
      isFound ||= pos >= newRange.from && ['cell', 'header_cell'].includes(type.spec.tableRole)
      return !isFound && !isTextblock
    })
  }
  return isFound
}

function hasWidths({ attrs }: Node): boolean {
  return attrs.colwidth?.length === attrs.colspan && attrs.colwidth.every(isWidth)
}

/** The width that each column has in some cell. */
export function columnWidths(table: Node, map: TableMap): number[] {
  const widths: number[] = []
  map.map.forEach((cell, at) => {
    const column = at % map.width
    if (!cell || widths[column]) return
    const width = table.nodeAt(cell)!.attrs.colwidth?.[column - map.colCount(cell)]
    if (isWidth(width)) widths[column] = width
  })
  return widths
}

function isWidth(width: unknown): width is number {
  return typeof width === 'number' && Number.isFinite(width) && width > 0
}
