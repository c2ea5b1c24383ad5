import type { Node } from '@tiptap/pm/model'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'

/** How far from its old place a lost text is searched, in document positions. */
const ORPHAN_SEARCH_MARGIN = 2000

/** Finds a quote near a position. Lines may have been split or joined in it since. */
export function findNearestTextMatch(
  doc: Node,
  text: string,
  position: number,
  isWanted: (range: ResolvedRange) => boolean = () => true,
  margin = ORPHAN_SEARCH_MARGIN,
): ResolvedRange | null {
  const start = Math.max(0, position - margin)
  const end = Math.min(doc.content.size, position + text.length + margin)
  if (!text || start >= end) return null

  let flat = ''
  const positions: number[] = []
  doc.nodesBetween(start, end, (node, at) => {
    if (!node.isText) return
    const from = Math.max(start, at)
    const to = Math.min(end, at + node.nodeSize)
    flat += node.text!.slice(from - at, to - at)
    for (let each = from; each < to; each++) positions.push(each)
  })

  let nearest: ResolvedRange | null = null
  for (let index = 0; index < flat.length; index++) {
    const length = lengthOfQuote(flat, index, text)
    if (!length) continue
    const range = { from: positions[index], to: positions[index + length - 1] + 1 }
    const isNearer = !nearest || Math.abs(range.from - position) < Math.abs(nearest.from - position)
    if (isNearer && isWanted(range)) nearest = range
  }
  return nearest
}

/** How many characters a quote takes up at an index, 0 where it isn't. A blank may stand for the end of a line. */
function lengthOfQuote(flat: string, index: number, quote: string): number {
  let end = index
  for (let at = 0; at < quote.length; at++) {
    if (flat[end] === quote[at]) end++
    else if (quote[at].trim()) return 0
  }
  return end - index
}
