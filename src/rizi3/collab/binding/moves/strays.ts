import * as Y from 'yjs'
import type { Crossing } from './crossing.ts'
import type { Doubles } from './doubles.ts'
import { leftBehind } from './leftBehind.ts'
import { type Line, linesAt } from './lines.ts'
import { sourcesOf } from './moveLedger.ts'
import { holdersOf, idOf, keyOf, type List, listsIn, listsTouchedBy, type Unit } from './sharedUnits.ts'

/** Finds the letters, and mentions and the like, that one side wrote into what the other moved or deleted. */
export function findStrays(crossing: Crossing, { outdone, unwanted }: Doubles): Unit[] {
  const { document, ledger, change, arrived, pending, isOwn, isPending, hasArrived, theyDeleted, diedNow } =
    crossing
  const movedHere = new Set(pending.flatMap(move => [...sourcesOf(move)].map(keyOf)))
  const isOutdone = (id: Y.ID) => outdone.has(keyOf(id))
  const isUnseen = (id: Y.ID) => isOwn(id) && !hasArrived(id) && !arrived.some(move => move.hasSeen(id))

  /** Nobody meant to delete it, but it stands in a place that is gone or about to go. */
  function wentWithItsPlace({ id, item }: Unit): boolean {
    if (!item.deleted) return holdersOf(item).some(holder => isOutdone(holder.id))
    const removers = ledger.removersOf(item)
    if (hasArrived(id)) return !theyDeleted(id) && removers.some(move => isPending(move.id))
    return isOwn(id) && diedNow(id) && removers.length > 0 && !removers.some(move => move.hasSeen(id))
  }

  /** What was written beside a copy by the one who made it, before they knew that another copy stays. */
  function besideOutdone(line: Line): Unit[] {
    const moves = line.flatMap(unit => [unit.id, ...holdersOf(unit.item).map(({ id }) => id)])
    const since = new Set(moves.flatMap(id => outdone.get(keyOf(id))?.id ?? []))
    const isLater = (id: Y.ID) => [...since].some(move => move.client === id.client && move.clock < id.clock)
    return since.size ? leftBehind(line, isOutdone, isLater) : []
  }

  const aroundOutdone = [...outdone.keys()].flatMap(key => {
    const item = Y.getItem(document.store, idOf(key))
    return [item.parent as List, ...listsIn(item)]
  })
  return linesAt([...listsTouchedBy(change), ...aroundOutdone]).flatMap(line => {
    const left = new Set([
      ...leftBehind(line, id => diedNow(id) && !hasArrived(id) && !ledger.isLatest(id), isUnseen),
      ...leftBehind(line, id => movedHere.has(keyOf(id)) && !theyDeleted(id), hasArrived),
      ...besideOutdone(line),
    ])
    return line.filter(
      unit =>
        (left.has(unit) || wentWithItsPlace(unit)) && !unwanted.has(unit.key) && ledger.isLatest(unit.id),
    )
  })
}
