import type { Node, Slice } from '@tiptap/pm/model'

const isTable = (node: Node) => node.type.name === 'gridTable'
const tableIdOf = ({ attrs }: Node): string =>
  typeof attrs.tableId === 'string' && attrs.tableId.trim() ? attrs.tableId : ''

/** The server's ids of the databases in some content, as often as they stand there. */
export function tableIdsIn(content: Node | Slice['content']): string[] {
  const found: string[] = []
  content.descendants(node => {
    if (isTable(node) && tableIdOf(node)) found.push(tableIdOf(node))
    return !isTable(node)
  })
  return found
}

/** What a change replaced: the range in the document before it, and the content that takes its place. */
interface Replacement {
  from: number
  to: number
  content: Slice
}

export function replacementBetween(before: Node, after: Node): Replacement | null {
  const from = before.content.findDiffStart(after.content)
  if (from === null) return null
  const end = before.content.findDiffEnd(after.content) ?? { a: before.content.size, b: after.content.size }
  // Where the same content stands on both sides, the ends overlap.
  const overlap = Math.max(0, from - Math.min(end.a, end.b))
  const to = end.a + overlap
  return { from, to, content: after.slice(from, end.b + overlap) }
}

/** The tables that a change takes out of the document. One that another block still shows stays. */
export function findRemovedTableIds(before: Node, after: Node): string[] {
  const change = replacementBetween(before, after)
  if (!change) return []
  const left = new Set(tableIdsIn(after))
  const removed = tableIdsIn(before.slice(change.from, change.to).content)
  return [...new Set(removed)].filter(tableId => !left.has(tableId))
}
