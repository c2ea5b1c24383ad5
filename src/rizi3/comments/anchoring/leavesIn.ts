import type { Node } from '@tiptap/pm/model'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'

/** What stands for a leaf node that isn't text: the object replacement character. */
export const LEAF = '\ufffc'

/** The characters in a range, with the position of each. Every other leaf node counts as `LEAF`. */
export function leavesIn(doc: Node, from: number, to: number): { text: string; positions: number[] } {
  let text = ''
  const positions: number[] = []
  if (from < to) {
    doc.nodesBetween(from, to, (node, position) => {
      if (node.isText) {
        const start = Math.max(from, position)
        const end = Math.min(to, position + node.nodeSize)
        text += node.text!.slice(start - position, end - position)
        for (let at = start; at < end; at++) positions.push(at)
      } else if (node.isLeaf && position >= from) {
        text += LEAF
        positions.push(position)
      }
    })
  }
  return { text, positions }
}

/** The range without block boundaries at its ends; null when there is no content in it. */
export function trimToLeaves(doc: Node, { from, to }: ResolvedRange): ResolvedRange | null {
  const { positions } = leavesIn(doc, from, to)
  return positions.length ? { from: positions[0], to: positions.at(-1)! + 1 } : null
}
