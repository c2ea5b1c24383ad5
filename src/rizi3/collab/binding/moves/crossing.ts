import type * as Y from 'yjs'
import type { Move, MoveLedger } from './moveLedger.ts'

/** What is known when a change from the server meets what was done here. */
export interface Crossing {
  document: Y.Doc
  ledger: MoveLedger
  change: Y.Transaction
  /** The moves that came with it. */
  arrived: readonly Move[]
  /** The moves made here that the server doesn't have, so that nobody else knew of them. */
  pending: readonly Move[]
  isOwn(id: Y.ID): boolean
  isPending(id: Y.ID): boolean
  hasArrived(id: Y.ID): boolean
  /** Deleted at the server. */
  theyDeleted(id: Y.ID): boolean
  /** Deleted by this person. */
  wasErased(id: Y.ID): boolean
  diedNow(id: Y.ID): boolean
}
