import * as Y from 'yjs'
import { type Copies, copiesMadeBy, endOfWay, forwardedIn, restoredBy } from './copies.ts'
import { Mending } from './mending.ts'
import { ledgerOf } from './moveLedger.ts'
import { type Mover, recordOf } from './moveRecord.ts'
import { idOf, isNewIn, keyOf } from './sharedUnits.ts'

/**
 * Writes down what a change made here has moved and removed. To be called before the document tells of the change: then
 * the record leaves in the same message.
 */
export function recordMoves(change: Y.Transaction) {
  const [mover, copies] = movesIn(change)
  const record = recordOf(change, mover, copies)
  if (record) ledgerOf(change.doc).add(record)
}

function movesIn(change: Y.Transaction): [Mover, Copies] {
  const { origin } = change
  if (origin instanceof Mending) return [origin.mover, wholeWays(change, forwardedIn(change))]
  if (!(origin instanceof Y.UndoManager)) return ['person', wholeWays(change, copiesMadeBy(change))]
  // What comes back takes the place of its latest version, however old the one is that the history knows.
  const { latest } = ledgerOf(change.doc)
  const ways = wholeWays(change, new Map([...restoredBy(change), ...forwardedIn(change)]))
  return ['undo', new Map([...ways].map(([source, copy]) => [keyOf(latest(idOf(source))), copy]))]
}

/** Without the places that something only passed within the change. */
function wholeWays(change: Y.Transaction, copies: Copies): Copies {
  const sources = [...copies.keys()].filter(source => !isNewIn(change, idOf(source)))
  return new Map(sources.map(source => [source, endOfWay(source, copies)]))
}
