import * as Y from 'yjs'
import type { Crossing } from './crossing.ts'
import { isUndo, type Move, sourcesOf, type Version } from './moveLedger.ts'
import { type Key, keyOf } from './sharedUnits.ts'

/** Copies that have to go after crossed moves. */
export interface Doubles {
  /** What stands in another place as well, with the move that had put it here. */
  outdone: Map<Key, Move | undefined>
  /** What one side moved while the other deleted it. A block only goes when nothing else stands in it. */
  unwanted: Set<Key>
}

/** Of what both sides moved only the latest version stays; what one side deleted stays away. */
export function findDoubles(crossing: Crossing): Doubles {
  const { document, ledger, arrived, pending, isPending, hasArrived, theyDeleted, wasErased, diedNow } =
    crossing
  const outdone: Doubles['outdone'] = new Map()
  const unwanted = new Set<Key>()

  /** Deleted, and not just together with a place of which somebody didn't know that it held this. */
  function wasMeantToGo(id: Y.ID): boolean {
    const item: Y.AbstractStruct = Y.getItem(document.store, id)
    return item instanceof Y.Item && item.deleted && ledger.removersOf(item).every(move => move.hasSeen(id))
  }

  for (const source of arrived.flatMap(move => [...sourcesOf(move)])) {
    const versions = ledger.versionsOf(source)
    const [latest, ...older] = versions
    for (const { id, move } of older) if (!Y.getItem(document.store, id).deleted) outdone.set(keyOf(id), move)
    const here = latestWithout(versions, hasArrived)
    if (here && (wasErased(here) || (!diedNow(here) && wasMeantToGo(here)))) unwanted.add(keyOf(latest.id))
  }
  for (const source of pending.flatMap(move => [...sourcesOf(move)].filter(theyDeleted))) {
    const versions = ledger.versionsOf(source)
    const there = latestWithout(versions, isPending)
    if (there && theyDeleted(there) && wasMeantToGo(there)) unwanted.add(keyOf(versions[0].id))
  }
  return { outdone, unwanted }
}

/** The latest version for somebody who lacks the newest ones; none when those are meant to bring it back. */
function latestWithout(versions: readonly Version[], isLacking: (id: Y.ID) => boolean): Y.ID | null {
  const count = versions.findIndex(({ id }) => !isLacking(id))
  return count > 0 && !versions.slice(0, count).some(({ move }) => isUndo(move)) ? versions[count].id : null
}
