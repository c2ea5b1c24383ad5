import type * as Y from 'yjs'
import type { Copies } from './copies.ts'
import type { Line } from './lines.ts'
import { isInside, keyOf, type Unit } from './sharedUnits.ts'

/** What stands alone in a line where it was written, because those around it, or its empty line, were moved elsewhere. */
export function leftBehind(line: Line, moved: Copies, isNew: (id: Y.ID) => boolean): Unit[] {
  const isSettled = ({ id, key, item }: Unit) => moved.has(key) || (!item.deleted && !isNew(id))
  let neighbour = line.find(isSettled)
  return line.filter(unit => {
    if (isSettled(unit)) neighbour = unit
    if (unit === neighbour || unit.item.deleted) return false
    return neighbour ? moved.has(neighbour.key) : isInside(unit.item, ({ id }) => moved.has(keyOf(id)))
  })
}
