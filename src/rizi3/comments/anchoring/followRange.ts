import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { changedRanges } from '../../editing/yjs/repairDocument.ts'
import { leavesIn } from './leavesIn.ts'
import { mapAnchorPosition } from './mapAnchorPosition.ts'

/** Content that an edit deleted in one place and inserted in another, or wrote anew in its place. */
interface Move {
  /** The deleted range in the old document. */
  from: number
  to: number
  /** The inserted range in the new document. */
  place: ResolvedRange
  newPositionOf(oldPosition: number): number
}

/**
 * Where the content of a range is after the user's own transactions. It follows content that moves as a whole. Of a range
 * that was moved in part, what stays behind counts, and what arrives within its bounds. A block dropped into the range is
 * left out, which gives several ranges. Empty when the content is deleted. An empty range takes what is written in it.
 */
export function createRangeFollower(transactions: readonly Transaction[]) {
  const before = transactions[0].before
  const after = transactions.at(-1)!.doc
  const isDrop = transactions.some(transaction => transaction.getMeta('uiEvent') === 'drop')
  let moves: Move[] | undefined

  return (range: ResolvedRange): ResolvedRange[] => {
    const leaves = leavesIn(before, range.from, range.to)
    if (range.from === range.to) {
      return [{ from: mapAll(transactions, range.from, -1), to: mapAll(transactions, range.to, 1) }]
    }
    if (!leaves.text) return []
    const first = leaves.positions[0]
    const last = leaves.positions.at(-1)!
    const from = mapAll(transactions, range.from, 1)
    const to = transactions.reduce((position, each) => mapAnchorPosition(each, position), range.to)
    const stays = from < to && leavesIn(after, from, to).text !== ''
    if (stays && !isDrop && isKept(transactions, first) && isKept(transactions, last)) return [{ from, to }]

    moves ??= findMoves(before, after, transactions)
    const movedWith = (position: number) => moves!.find(move => move.from <= position && position < move.to)
    const start = movedWith(first)
    const end = movedWith(last)
    if (start && start === end)
      return [{ from: start.newPositionOf(first), to: start.newPositionOf(last) + 1 }]

    const bounds = { from: mapAll(transactions, range.from, -1), to: mapAll(transactions, range.to, 1) }
    const isInBounds = (move: Move | undefined): move is Move =>
      move !== undefined && bounds.from <= move.place.from && move.place.to <= bounds.to
    const whole = {
      from: isInBounds(start) ? Math.min(from, start.newPositionOf(first)) : from,
      to: isInBounds(end) ? Math.max(to, end.newPositionOf(last) + 1) : to,
    }
    if (whole.from >= whole.to) return []
    const dropped = isDrop ? moves.filter(move => move.to <= range.from || range.to <= move.from) : []
    return dropped.reduce((pieces, { place }) => pieces.flatMap(piece => cutOut(piece, place)), [whole])
  }
}

function mapAll(transactions: readonly Transaction[], position: number, association: 1 | -1): number {
  return transactions.reduce((mapped, { mapping }) => mapping.map(mapped, association), position)
}

function isKept(transactions: readonly Transaction[], position: number): boolean {
  let mapped = position
  return transactions.every(({ mapping }) => {
    const result = mapping.mapResult(mapped, 1)
    mapped = result.pos
    return !result.deletedAfter
  })
}

function findMoves(before: Node, after: Node, transactions: readonly Transaction[]): Move[] {
  const changes = changedRanges(before, [...transactions])
  const inserted = changes.map(({ newRange }) => ({
    range: newRange,
    leaves: leavesIn(after, newRange.from, newRange.to),
  }))
  return changes.flatMap(({ oldRange }) => {
    const deleted = leavesIn(before, oldRange.from, oldRange.to)
    const target = deleted.text && inserted.find(({ leaves }) => leaves.text.includes(deleted.text))
    if (!target) return []
    const offset = target.leaves.text.indexOf(deleted.text)
    const newPositionOf = (oldPosition: number) =>
      target.leaves.positions[offset + deleted.positions.indexOf(oldPosition)]
    return { ...oldRange, place: target.range, newPositionOf }
  })
}

function cutOut(piece: ResolvedRange, hole: ResolvedRange): ResolvedRange[] {
  if (hole.to <= piece.from || piece.to <= hole.from) return [piece]
  return [
    { from: piece.from, to: hole.from },
    { from: hole.to, to: piece.to },
  ].filter(({ from, to }) => from < to)
}
