import * as Y from 'yjs'
import { type Copies, endOfWay } from './copies.ts'
import type { Crossing } from './crossing.ts'
import { type Ids, idOf, isIn, isInside, type Key, union } from './sharedUnits.ts'

/** Copies that have to go after crossed moves. */
export interface Doubles {
  /** Made here of what the others moved or deleted, or by them of letters that were deleted here. */
  doomed: Set<Key>
  /** Blocks that they moved after they had been deleted here. They go unless something else stands in them. */
  unwanted: Set<Key>
  /** For each of these, what stays in its place, if something does. */
  twins: Copies
}

/** What both sides moved stays where the others have put it; what one side deleted stays away. */
export function findDoubles(crossing: Crossing, arrivedDeletes: Ids): Doubles {
  const { document, pending, late, ownCopies, theirCopies, theyDeleted } = crossing
  const itemOf = (key: Key) => Y.getItem(document.store, idOf(key)) as Y.Item
  const doomed = new Set<Key>()
  const unwanted = new Set<Key>()
  const twins: Copies = new Map()

  // What the server knows to be deleted from this client.
  const knownDeletes = union([arrivedDeletes, late.deleted])
  const wentWithItsPlace = (key: Key) => isInside(itemOf(key), holder => theyDeleted(holder.id))
  for (const { copies, isLate, mends } of pending) {
    for (const [source, copy] of copies) {
      // Nobody meant what reached the server in a place that was deleted there, before or after.
      const isUnseen = isIn(late.written, idOf(source)) || (mends !== undefined && crossing.onlyDeletes)
      const mayBeWanted = isLate || isIn(knownDeletes, idOf(source)) || (isUnseen && wentWithItsPlace(source))
      const isGone = mayBeWanted ? theirCopies.has(source) : theyDeleted(idOf(source))
      if (isGone || doomed.has(source)) doomed.add(copy)
      const twin = theirCopies.get(source) ?? twins.get(source)
      if (twin) twins.set(copy, twin)
    }
  }

  const deletedByPerson = union(pending.flatMap(({ mends, deleted }) => (mends ? [] : deleted)))
  const earlierTwins: Copies = new Map(pending.flatMap(change => [...(change.twins ?? [])]))
  for (const [source, copy] of theirCopies) {
    // They may have moved a double on before they heard that it was taken back.
    const twin = earlierTwins.get(source)
    if (twin && twin !== copy && !itemOf(twin).deleted) twins.set(copy, twin)
    else if (!isIn(deletedByPerson, idOf(endOfWay(source, ownCopies)))) continue
    if (itemOf(copy).content instanceof Y.ContentString) doomed.add(copy)
    else unwanted.add(copy)
  }
  return { doomed, unwanted, twins }
}
