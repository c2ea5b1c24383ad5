import * as Y from 'yjs'
import { endOfWay } from './copies.ts'
import type { Crossing } from './crossing.ts'
import { type Ids, idOf, isIn, type Key, union } from './sharedUnits.ts'

/** Copies that have to go after crossed moves. */
export interface Doubles {
  /** Made here of what the others moved or deleted, or by them of letters that were deleted here. */
  doomed: Set<Key>
  /** Blocks that they moved after they had been deleted here. They go unless something else stands in them. */
  unwanted: Set<Key>
}

/** What both sides moved stays where the others have put it; what one side deleted stays away. */
export function findDoubles(crossing: Crossing, arrivedDeletes: Ids): Doubles {
  const { document, pending, late, ownCopies, theirCopies, theyDeleted } = crossing
  const doomed = new Set<Key>()
  const unwanted = new Set<Key>()

  // What the server knows to be deleted from this client.
  const knownDeletes = union([arrivedDeletes, late.deleted])
  for (const { copies, isLate } of pending) {
    for (const [source, copy] of copies) {
      const mayBeOurs = isLate || isIn(knownDeletes, idOf(source))
      const isGone = mayBeOurs ? theirCopies.has(source) : theyDeleted(idOf(source))
      if (isGone || doomed.has(source)) doomed.add(copy)
    }
  }

  const deletedByPerson = union(pending.flatMap(({ mends, deleted }) => (mends ? [] : deleted)))
  for (const [source, copy] of theirCopies) {
    if (!isIn(deletedByPerson, idOf(endOfWay(source, ownCopies)))) continue
    const isLetter = (Y.getItem(document.store, idOf(copy)) as Y.Item).content instanceof Y.ContentString
    if (isLetter) doomed.add(copy)
    else unwanted.add(copy)
  }
  return { doomed, unwanted }
}
