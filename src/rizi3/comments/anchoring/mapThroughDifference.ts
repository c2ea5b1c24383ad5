import type { Node } from '@tiptap/pm/model'

/**
 * Maps positions by what differs between two documents. y-tiptap replaces whole blocks with each remote change, so `mapping`
 * loses every position in them.
 */
export function mapThroughDifference(before: Node, after: Node): (position: number, side: 1 | -1) => number {
  const start = before.content.findDiffStart(after.content)
  const end = before.content.findDiffEnd(after.content)
  if (start === null || !end) return position => position
  const distance = after.content.size - before.content.size
  return (position, side) => {
    if (position < start || (position === start && side < 0)) return position
    return Math.max(start, position + distance)
  }
}
