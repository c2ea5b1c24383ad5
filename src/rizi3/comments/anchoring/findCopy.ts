import type { Node } from '@tiptap/pm/model'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { copiedFrom } from '../../blocks/actions/gridBlocks.ts'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { getCardId } from '../../editing/blockTypes.ts'
import { LEAF, leavesIn } from './leavesIn.ts'

/** How many characters on each side tell equal words apart. */
const SURROUNDINGS = 200

/** Deleted content that was inserted again, and where. */
export interface ContentCopy extends ResolvedRange {
  /** Where a position in the deleted content is now. */
  newPositionOf(oldPosition: number): number
}

/**
 * Finds content of an older document among what has been inserted. Of equal copies it takes the one between the same
 * words, and of those the nearest.
 */
export function createCopyFinder(
  before: Node,
  after: Node,
  isInserted: (range: ResolvedRange) => boolean,
): (range: ResolvedRange) => ContentCopy | null {
  let leaves: ReturnType<typeof leavesIn> | undefined

  return ({ from, to }) => {
    const old = leavesIn(before, from, to)
    if (!old.text) return null
    const ahead = leavesIn(before, Math.max(0, from - SURROUNDINGS), from).text
    const behind = leavesIn(before, to, Math.min(before.content.size, to + SURROUNDINGS)).text
    leaves ??= leavesIn(after, 0, after.content.size)
    const { text, positions } = leaves
    const isText = old.text.replaceAll(LEAF, '') !== ''
    const isSame = (start: number) =>
      isText ||
      old.positions.every((position, at) =>
        isSameLeaf(before.nodeAt(position)!, after.nodeAt(positions[start + at])!),
      )

    let best: (ContentCopy & { alike: number; distance: number }) | undefined
    for (let start = text.indexOf(old.text); start >= 0; start = text.indexOf(old.text, start + 1)) {
      const end = start + old.text.length
      const range = { from: positions[start], to: positions[end - 1] + 1 }
      if (!isInserted(range) || !isSame(start)) continue
      let alike = 0
      while (alike < ahead.length && ahead.at(-1 - alike) === text[start - 1 - alike]) alike++
      for (let at = 0; at < behind.length && behind[at] === text[end + at]; at++) alike++
      const distance = Math.abs(range.from - from)
      if (best && (alike < best.alike || (alike === best.alike && distance >= best.distance))) continue
      const newPositionOf = (position: number) => positions[start + old.positions.indexOf(position)]
      best = { ...range, newPositionOf, alike, distance }
    }
    return best ?? null
  }
}

/**
 * A pasted block gets an id of its own, and may get a status. A meeting card keeps its id and loses its status. For a pasted
 * database, the server makes a new table.
 */
function isSameLeaf(one: Node, other: Node): boolean {
  if (one.type !== other.type) return false
  if (one.type.name === 'gridTable' && copiedFrom.get(other.attrs.tableId) === one.attrs.tableId) return true
  const id = getCardId(one)
  if (id && id === getCardId(other)) return true
  return Object.entries(one.attrs).every(
    ([name, value]) => name === 'id' || value === null || isEqualJson(value, other.attrs[name]),
  )
}
