import type * as Y from 'yjs'
import { type Copies, findCopies, lettersIn, runsIn, textOf } from './copies.ts'
import {
  type Ids,
  isIn,
  isNewIn,
  type List,
  listsTouchedBy,
  listsWith,
  signOf,
  type Unit,
  union,
  unitsOf,
  writtenIn,
} from './sharedUnits.ts'
import { isRepair } from './writeAsRepair.ts'

/** A change made here that the server does not know yet, as far as this client can tell. */
export interface PendingChange {
  written: Ids
  deleted: Ids
  copies: Copies
  /** The crossing that it repairs; none for what the person did. */
  mends?: Crossing
  /** For the doubles that a repair took away, what stayed in their place. */
  twins?: Copies
  /** Over a link that was lost before the acknowledgement. */
  wasSent: boolean
  /**
   * Whether it, or what it repairs, reached the server without an acknowledgement before the link was lost. Then what the
   * server knows to be deleted may have been deleted by this very change.
   */
  isLate: boolean
}

/** What both sides did, when a change of somebody else meets pending changes of this client. */
export interface Crossing {
  document: Y.Doc
  pending: readonly PendingChange[]
  /** All places in which one of the two changed something. */
  lists: ReadonlySet<List>
  own: { written: Ids; deleted: Ids }
  /** As much of it as their side may know already. */
  late: { written: Ids; deleted: Ids }
  ownCopies: Copies
  theirCopies: Copies
  /** They have written nothing. */
  onlyDeletes: boolean
  isTheirs(id: Y.ID): boolean
  /** What is said to be deleted. What was written into it in the meantime went with it. */
  theyDeleted(id: Y.ID): boolean
  diedNow(id: Y.ID): boolean
}

export function describeCrossing(
  change: Y.Transaction,
  theirDeletes: Ids,
  pending: readonly PendingChange[],
): Crossing {
  const own = joined(pending)
  const lists = new Set([...listsTouchedBy(change), ...listsWith(change.doc, own.deleted)])
  const isTheirs = (id: Y.ID) => isNewIn(change, id)
  const theyDeleted = (id: Y.ID) => isIn(theirDeletes, id)
  const diedNow = (id: Y.ID) => isIn(change.deleteSet, id)
  const moved = findCopies(
    lists,
    ({ id }) => theyDeleted(id) && (diedNow(id) || isIn(own.deleted, id)),
    ({ id }) => isTheirs(id) && !theyDeleted(id),
  )
  return {
    document: change.doc,
    pending,
    lists,
    own,
    late: joined(pending.filter(({ isLate }) => isLate)),
    ownCopies: new Map(pending.flatMap(({ copies }) => [...copies])),
    theirCopies: new Map([...findBrought([...lists].map(unitsOf), own.deleted, isTheirs), ...moved]),
    onlyDeletes: !writtenIn(change).clients.size,
    isTheirs,
    theyDeleted,
    diedNow,
  }
}

/** What was deleted here while somebody else, who didn't know, has brought it to another place in a repair. */
function findBrought(lists: readonly Unit[][], deleted: Ids, isTheirs: Crossing['isTheirs']): Copies {
  const pairs: Copies = new Map()
  const brought = lists.map(units => units.filter(({ id }) => isRepair(id) && isTheirs(id)))
  if (!brought.some(units => units.length)) return pairs
  const gone = lists.map(units => units.filter(({ id }) => isIn(deleted, id)))
  const goneRuns = gone.flatMap(units => runsIn(lettersIn(units)))
  for (const to of brought.flatMap(units => runsIn(lettersIn(units)))) {
    const from = goneRuns.find(run => textOf(run) === textOf(to))
    from?.forEach(({ key }, index) => void pairs.set(key, to[index].key))
  }
  for (const to of brought.flat()) {
    const sign = signOf(to)
    const from = sign ? gone.flat().find(unit => signOf(unit) === sign) : undefined
    if (from) pairs.set(from.key, to.key)
  }
  return pairs
}

const joined = (changes: readonly PendingChange[]) => ({
  written: union(changes.map(({ written }) => written)),
  deleted: union(changes.map(({ deleted }) => deleted)),
})
