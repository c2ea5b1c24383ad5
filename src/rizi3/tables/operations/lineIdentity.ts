import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { type LineOrientation, slotsOfLine, tableAt } from './resolveTable.ts'

/** Lines of a table by the ids of their rows or cells, which others' edits don't change. */
export type TableLineIdentity = { tableId: string } & (
  | { orientation: 'row'; ids: string[] }
  /** For each column the ids of its cells, top to bottom. */
  | { orientation: 'column'; ids: string[][] }
)

export function captureLineIdentity(
  table: Node | null | undefined,
  orientation: LineOrientation,
  indices: readonly number[],
): TableLineIdentity | null {
  if (!isTable(table) || !table.attrs.id || !indices.length) return null
  const map = TableMap.get(table)
  const count = orientation === 'row' ? map.height : map.width
  if (!indices.every(index => index >= 0 && index < count)) return null
  const ids =
    orientation === 'row'
      ? [...new Set(indices.map(index => table.child(index).attrs.id as string))]
      : indices.map(index => idsOfColumn(table, map, index))
  return ids.every(id => id?.length)
    ? ({ tableId: table.attrs.id, orientation, ids } as TableLineIdentity)
    : null
}

function idsOfColumn(table: Node, map: TableMap, index: number): string[] {
  const cells = new Set(slotsOfLine({ map }, { orientation: 'column', index }))
  return [...cells].map(cell => table.nodeAt(cell)!.attrs.id).filter(Boolean)
}

/** Where the lines are now, or null when none is left. */
export function resolveLineIdentity(
  table: Node | null | undefined,
  identity: TableLineIdentity,
): number[] | null {
  if (!isTable(table) || table.attrs.id !== identity.tableId) return null
  const found = new Set<number>()
  if (identity.orientation === 'row') {
    const ids = new Set(identity.ids)
    table.forEach((row, _offset, index) => {
      if (ids.has(row.attrs.id)) found.add(index)
    })
  } else {
    const map = TableMap.get(table)
    const cells = new Map([...new Set(map.map)].map(cell => [table.nodeAt(cell)?.attrs.id, cell]))
    for (const ids of identity.ids) {
      const places = ids.filter(id => cells.has(id)).map(id => map.findCell(cells.get(id)!))
      // Merged cells cover other columns, too: the narrowest cell says best which one it was.
      const [place] = places.sort((one, other) => one.right - one.left - (other.right - other.left))
      for (let column = place?.left ?? 0; column < (place?.right ?? 0); column++) found.add(column)
    }
  }
  return found.size ? [...found].sort((one, other) => one - other) : null
}

/** Whether rows, cells or spans differ. What the cells hold doesn't count. */
export function tableStructureChanged(
  before: Node | null | undefined,
  after: Node | null | undefined,
): boolean {
  if (!isTable(before) || !isTable(after)) return true
  if (before === after) return false
  if (before.attrs.id !== after.attrs.id || before.childCount !== after.childCount) return true
  return before.content.content.some((row, index) => rowChanged(row, after.child(index)))
}

function rowChanged(before: Node, after: Node): boolean {
  if (before === after) return false
  if (before.attrs.id !== after.attrs.id || before.childCount !== after.childCount) return true
  return before.content.content.some((cell, index) => {
    const other = after.child(index)
    return cell !== other && ['id', 'colspan', 'rowspan'].some(name => cell.attrs[name] !== other.attrs[name])
  })
}

export interface TableLineTracker {
  /** Where the line is now; null once it is gone or something in it changed. */
  resolve(): { tablePos: number; index: number } | null
}

/** Remembers a line while something takes its time, such as a write to the clipboard. */
export function trackTableLine(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
): TableLineTracker | null {
  const table = tableAt(editor.state.doc, tablePos)
  const identity = captureLineIdentity(table?.node, orientation, [index])
  if (!table || !identity) return null
  const cellsOf = (node: Node, line: number) =>
    slotsOfLine({ map: TableMap.get(node) }, { orientation, index: line }).map(cell => node.nodeAt(cell)!)
  const tracked = cellsOf(table.node, index)
  return {
    resolve() {
      const found = findBlock(editor.state.doc, identity.tableId)
      // A merged cell can stand for several columns: the line is the one with all of its cells.
      const line = resolveLineIdentity(found?.node, identity)?.find(each => {
        const cells = cellsOf(found!.node, each)
        return cells.length === tracked.length && cells.every((cell, at) => cell.eq(tracked[at]))
      })
      return line === undefined ? null : { tablePos: found!.position, index: line }
    },
  }
}

function isTable(node: Node | null | undefined): node is Node {
  return node?.type.spec.tableRole === 'table'
}
