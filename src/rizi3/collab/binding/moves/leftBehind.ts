import type * as Y from 'yjs'
import type { Line } from './lines.ts'
import { holdersOf, type Unit } from './sharedUnits.ts'

/** What stands alone in a line where it was written, because those around it, or its empty line, were moved elsewhere. */
export function leftBehind(
  line: Line,
  hasMoved: (id: Y.ID) => boolean,
  isNew: (id: Y.ID) => boolean,
): Unit[] {
  const isSettled = ({ id, item }: Unit) => hasMoved(id) || (!item.deleted && !isNew(id))
  let neighbour = line.find(isSettled)
  return line.filter(unit => {
    if (isSettled(unit)) neighbour = unit
    if (unit === neighbour || unit.item.deleted) return false
    return neighbour ? hasMoved(neighbour.id) : holdersOf(unit.item).some(({ id }) => hasMoved(id))
  })
}
