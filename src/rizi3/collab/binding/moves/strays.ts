import type * as Y from 'yjs'
import { type Copies, endOfWay, lettersIn, runsIn, textOf } from './copies.ts'
import type { Crossing } from './crossing.ts'
import type { Forwarding } from './forwarding.ts'
import { leftBehind } from './leftBehind.ts'
import type { Line } from './lines.ts'
import { isIn, isInside, type Key, signOf, type Unit } from './sharedUnits.ts'

/** Finds the letters, and mentions and the like, that one side wrote into what the other moved or deleted. */
export function findStrays(
  crossing: Crossing,
  lines: readonly Line[],
  doomed: ReadonlySet<Key>,
  places: Forwarding,
): Unit[] {
  const { own, late, ownCopies, theirCopies, isTheirs, theyDeleted, diedNow } = crossing
  const lostCopies = findLostCopies(crossing, lines, places)
  const movedHere: Copies = new Map(
    [...ownCopies].filter(([source]) => places.isLiving(endOfWay(source, ownCopies))),
  )

  /** Nobody meant to delete it, but it stands in a place that is gone or about to go. */
  function wentWithItsPlace({ id, key, item }: Unit): boolean {
    if (theyDeleted(id) && (theirCopies.has(key) || lostCopies.has(key))) return false
    const ours = theyDeleted(id) ? late : own
    if (isIn(ours.written, id)) return diedNow(id) || (!item.deleted && places.isInDoomed(item))
    return isTheirs(id) && item.deleted && isInside(item, holder => isIn(ours.deleted, holder.id))
  }

  return lines.flatMap(line => {
    const wanted = line.filter(({ key }) => !doomed.has(key))
    const left = new Set([
      ...leftBehind(wanted, movedHere, isTheirs),
      ...leftBehind(wanted, theirCopies, id => isIn(own.written, id)),
    ])
    return wanted.filter(unit => left.has(unit) || wentWithItsPlace(unit))
  })
}

/**
 * What is gone, but stands elsewhere. When a link was lost before the acknowledgement, no one can tell any more which of two
 * moves came first, and whether the others have brought along already what went with the block that was moved here.
 */
function findLostCopies(
  { late, ownCopies, theirCopies, isTheirs, theyDeleted }: Crossing,
  lines: readonly Line[],
  places: Forwarding,
): Set<Key> {
  const lostCopies = new Set<Key>()
  if (!late.deleted.clients.size) return lostCopies
  const isLost = ({ id }: Unit) => theyDeleted(id) && (isTheirs(id) || isIn(late.written, id))
  const isMoved = ({ key }: Unit) =>
    theirCopies.has(key) || (ownCopies.has(key) && places.isLiving(endOfWay(key, ownCopies)))
  const moved = lines.map(line => lettersIn(line).filter(isMoved))
  const written = lines.flat().filter(({ id, item }) => isTheirs(id) && !item.deleted)
  const signs = new Set(written.map(signOf))
  for (const line of lines) {
    for (const run of runsIn(lettersIn(line).filter(isLost))) {
      const isCopy = moved.some(text => isCopyOf(text, run))
      if (isCopy) for (const { key } of run) lostCopies.add(key)
    }
    for (const unit of line) {
      const sign = isLost(unit) && signOf(unit)
      if (sign && signs.has(sign)) lostCopies.add(unit.key)
    }
  }
  return lostCopies
}

/** Whether it is the same text in another place, or the end of its line, which whoever puts a mention before it writes anew. */
function isCopyOf(text: Unit[], run: Unit[]): boolean {
  const [here, there] = [text[0]?.item.parent, run[0].item.parent] as Y.XmlText[]
  if (!here || here === there) return false
  if (textOf(text) === textOf(run)) return true
  return run.length > 1 && here.parent === there.parent && textOf(text).endsWith(textOf(run))
}
