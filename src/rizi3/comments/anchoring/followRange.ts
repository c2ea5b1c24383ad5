import type { Transaction } from '@tiptap/pm/state'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { changedRanges } from '../../editing/yjs/repairDocument.ts'
import { type ContentCopy, createCopyFinder } from './findCopy.ts'
import { leavesIn, trimToLeaves } from './leavesIn.ts'
import { mapAnchorPosition } from './mapAnchorPosition.ts'

/** Content that an edit deleted in one place and inserted in another, or wrote anew in its place. */
interface Move {
  /** In the old document. */
  deleted: ResolvedRange
  copy: ContentCopy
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

    moves ??= findMoves(transactions)
    const movedWith = (position: number) =>
      moves!.find(({ deleted }) => deleted.from <= position && position < deleted.to)?.copy
    const start = movedWith(first)
    const end = movedWith(last)
    if (start && start === end)
      return [{ from: start.newPositionOf(first), to: start.newPositionOf(last) + 1 }]

    const bounds = { from: mapAll(transactions, range.from, -1), to: mapAll(transactions, range.to, 1) }
    const isInBounds = (copy: ContentCopy | undefined): copy is ContentCopy =>
      copy !== undefined && isWithin(copy, bounds)
    const whole = {
      from: isInBounds(start) ? Math.min(from, start.newPositionOf(first)) : from,
      to: isInBounds(end) ? Math.max(to, end.newPositionOf(last) + 1) : to,
    }
    if (whole.from >= whole.to) return []
    const isFromOutside = ({ deleted }: Move) => deleted.to <= range.from || range.to <= deleted.from
    const dropped = isDrop ? moves.filter(isFromOutside) : []
    return dropped
      .reduce((pieces, { copy }) => pieces.flatMap(piece => cutOut(piece, copy)), [whole])
      .flatMap(piece => trimToLeaves(after, piece) ?? [])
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

/** What one edit deleted and the same one, or a later one, inserted. */
export function findMoves(deletion: readonly Transaction[], insertion = deletion): Move[] {
  const before = deletion[0].before
  const inserted = changedRanges(insertion[0].before, [...insertion]).map(({ newRange }) => newRange)
  const isInserted = (leaf: number) => inserted.some(({ from, to }) => from <= leaf && leaf < to)
  // Each row of pasted cells is a range of its own.
  const findCopy = createCopyFinder(
    before,
    insertion.at(-1)!.doc,
    ({ from, to }) => isInserted(from) && isInserted(to - 1),
  )
  return changedRanges(before, [...deletion]).flatMap(({ oldRange: deleted }) => {
    const copy = findCopy(deleted)
    return copy ? { deleted, copy } : []
  })
}

export const isWithin = (inner: ResolvedRange, outer: ResolvedRange): boolean =>
  outer.from <= inner.from && inner.to <= outer.to

function cutOut(piece: ResolvedRange, hole: ResolvedRange): ResolvedRange[] {
  if (hole.to <= piece.from || piece.to <= hole.from) return [piece]
  return [
    { from: piece.from, to: hole.from },
    { from: hole.to, to: piece.to },
  ].filter(({ from, to }) => from < to)
}
