import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { TableMap, tableEditingKey } from '@tiptap/pm/tables'
import type { LocalChange } from '../../editing/yjs/repairDocument.ts'

/** Sizes of the tables that were seen, by id, and how often in a row each grew by more than half. */
const growth = new Map<string, { area: number; streak: number }>()

/**
 * Removes empty cells that stick out on the right, which row and column edits that cross leave behind. Answers with a
 * transaction only when there are any.
 */
export function trimGhostCells(state: EditorState, change?: LocalChange): Transaction | null {
  if (change && isTextOnly(state.doc, change)) return null
  const ghosts: { pos: number; size: number }[] = []
  state.doc.descendants((node, pos) => {
    if (node.type.spec.tableRole !== 'table') return !node.isTextblock
    watchGrowth(node)
    for (const offset of ghostCells(node)) {
      ghosts.push({ pos: pos + 1 + offset, size: node.nodeAt(offset)!.nodeSize })
    }
    return false
  })
  if (!ghosts.length) return null
  const { tr } = state
  for (const { pos, size } of ghosts.sort((one, other) => other.pos - one.pos)) tr.delete(pos, pos + size)
  return tr.setMeta('tableGhostCellTrim', true)
}

function isTextOnly(doc: Node, { before, ranges }: LocalChange): boolean {
  const isInText = (node: Node, from: number, to: number) => {
    const $from = node.resolve(from)
    return $from.parent.inlineContent && to <= $from.end()
  }
  return ranges.every(
    ({ oldRange, newRange }) =>
      isInText(before, oldRange.from, oldRange.to) && isInText(doc, newRange.from, newRange.to),
  )
}

/** The empty cells from the first column on that at most half of the rows have. */
function ghostCells(table: Node): number[] {
  const map = TableMap.get(table)
  if (!map.problems?.some(({ type }) => type === 'missing')) return []
  const rowsWith = (column: number) =>
    Array.from({ length: map.height }, (_, row) => map.map[row * map.width + column]).filter(Boolean).length
  let trimmed = 0
  while (trimmed < map.width && rowsWith(trimmed) > map.height / 2) trimmed++
  return [...new Set(map.map)].filter(
    cell => cell && map.colCount(cell) >= trimmed && isBlank(table.nodeAt(cell)!),
  )
}

function isBlank(node: Node): boolean {
  return node.isTextblock ? node.content.size === 0 : !node.isLeaf && node.content.content.every(isBlank)
}

/** Tables that keep growing are a sign that cells come back as fast as they are trimmed. */
function watchGrowth(table: Node) {
  const id: string | null = table.attrs.id
  if (!id) return
  const { width, height } = TableMap.get(table)
  const area = width * height
  const known = growth.get(id)
  const streak = known && area > known.area * 1.5 ? known.streak + 1 : 0
  growth.set(id, { area, streak })
  if (streak < 3) return
  const plugin = (tableEditingKey as unknown as { key: string }).key
  console.warn(
    `[TableGhostTrim] 表格连续 ${streak} 次成倍膨胀，当前 ${height} 行 × ${width} 列。这是协同增生没被裁住的特征，请排查裁剪插件是否仍注册在${plugin}之前。`,
  )
}
