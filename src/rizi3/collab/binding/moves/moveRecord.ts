import * as Y from 'yjs'
import type { Copies } from './copies.ts'
import { idOf, type List, listsWith, structsIn } from './sharedUnits.ts'

/** Who moved it. Of two copies that were made at the same time, that of the later kind in this list stays. */
export const MOVERS = ['repair', 'repair by the author', 'person', 'undo'] as const
export type Mover = (typeof MOVERS)[number]

/** Letters or blocks that were written one after the other, and their copies. */
export type Run = [client: number, clock: number, copyClient: number, copyClock: number, length: number]
type Id = [client: number, clock: number]

/** What one change moved and removed, as the shared document keeps it. */
export type MoveRecord = [
  mover: number,
  runs: Run[],
  /** The outermost blocks and texts that it deleted. What others wrote into them meanwhile went with them. */
  removed: Id[],
  /** For the authors of the places that it touched, the first count that it didn't know. */
  unseenFrom: Id[],
]

/** None for a change that neither moved anything nor removed a place to write in. */
export function recordOf(change: Y.Transaction, mover: Mover, copies: Copies): MoveRecord | null {
  const removed = [...structsIn(change.doc, change.deleteSet)].filter(
    struct =>
      struct instanceof Y.Item &&
      struct.content instanceof Y.ContentType &&
      !(struct.parent as List)._item?.deleted,
  )
  if (!copies.size && !removed.length) return null
  return [
    MOVERS.indexOf(mover),
    runsOf(copies),
    removed.map(({ id }) => [id.client, id.clock]),
    [...authorsAround(change)].map(client => [client, change.beforeState.get(client) ?? 0]),
  ]
}

function runsOf(copies: Copies): Run[] {
  const runs: Run[] = []
  for (const [sourceKey, copyKey] of copies) {
    const [source, copy] = [idOf(sourceKey), idOf(copyKey)]
    const last = runs.at(-1)
    const goesOn = (at: 0 | 2, id: Y.ID) => last?.[at] === id.client && last[at + 1] + last[4] === id.clock
    if (last && goesOn(0, source) && goesOn(2, copy)) last[4]++
    else runs.push([source.client, source.clock, copy.client, copy.clock, 1])
  }
  return runs
}

/** Of all that ever stood in the lines in which something was deleted. */
function authorsAround({ doc, deleteSet }: Y.Transaction): Set<number> {
  const authors = new Set<number>()
  const content: unknown = doc.getXmlFragment('default')
  const lists = listsWith(doc, deleteSet)
  for (const list of lists) {
    if (list === content) continue
    if (list instanceof Y.XmlText) lists.add(list.parent as List)
    for (let item = list._start; item; item = item.right) {
      authors.add(item.id.client)
      const inner = item.content instanceof Y.ContentType && item.content.type
      if (inner instanceof Y.XmlText) lists.add(inner as List)
    }
  }
  return authors
}

/** Records come from other people's documents. */
export function isMoveRecord(value: unknown): value is MoveRecord {
  const isTable = (rows: unknown, width: number) =>
    Array.isArray(rows) &&
    rows.every(row => Array.isArray(row) && row.length === width && row.every(Number.isSafeInteger))
  if (!Array.isArray(value)) return false
  const [mover, runs, removed, unseenFrom] = value
  return Number.isInteger(mover) && isTable(runs, 5) && isTable(removed, 2) && isTable(unseenFrom, 2)
}
