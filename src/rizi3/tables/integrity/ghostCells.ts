import type { Node } from '@tiptap/pm/model'
import { TableMap, tableEditingKey } from '@tiptap/pm/tables'

/**
 * Empty cells that stick out on the right, which row and column edits that cross leave behind: those from the first column
 * on that at most half of the rows have. Gives their offsets in the table.
 */
export function ghostCells(table: Node): number[] {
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

export function isBlank(node: Node): boolean {
  return node.isTextblock ? node.content.size === 0 : !node.isLeaf && node.content.content.every(isBlank)
}

/** Sizes of the tables that were seen, by id, and how often in a row each grew by more than half. */
const growth = new Map<string, { area: number; streak: number }>()

/** Tables that keep growing are a sign that cells come back as fast as they are trimmed. */
export function watchGrowth(table: Node) {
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
