import type { StorePatch } from './patch.ts'
import type { GridRequest, RequestOf } from './request.ts'
import type { StoredViewWork, ViewOperationRecord } from './viewIntent.ts'

/** A write that waits to reach the server, as the journal of its table keeps it. */
export interface JournalEntry {
  /** The same as in the request's body; kept on every retry. */
  readonly opId: string
  /** The write's place in the order of its table; at least 1, unique there. */
  readonly seq: number
  readonly tableId: string
  /** The name of the write step, as error reports use it. */
  readonly step: string
  /** Shows the write when the table opens from the cache; null for view operations. */
  readonly patch: StorePatch | null
  readonly request: GridRequest
  /** Host-supplied opIds whose receipts this entry settles. */
  readonly receiptIds?: readonly string[]
  readonly status: JournalStatus
  /** Failed attempts so far. */
  readonly attempts: number
  readonly clientId: string
  readonly createdAt: number
  /** The row's revision that a cell write was based on. */
  readonly baseRev?: number
  /** A pending entry isn't sent before this time; one in flight counts as abandoned after it. */
  readonly nextRetryAt?: number
  readonly lastError?: string
  /** Cells of this write that a later write replaced. */
  readonly supersededCells?: readonly CellAddress[]
  /** The exact request that may have reached the server; it is repeated as it was. */
  readonly cellAttempt?: RequestOf<'row/update-cells'>
  /** The same for a write that left in one request with others. */
  readonly mergedAttempt?: RequestOf<'row/update-cells'>
  /** The server can't have applied any attempt of this write. */
  readonly cellRolledBack?: boolean
  /** The person knows that this write was refused. */
  readonly isTold?: boolean
  /** Marks a view operation; the view drafts send and settle it. */
  readonly view?: ViewOperationRecord
  readonly viewState?: StoredViewWork
}

/**
 * "handedOff" entries are with the native app. "blocked" ones were refused or lost their target: they are never sent
 * again and stay, so that what people typed isn't thrown away.
 */
type JournalStatus = 'pending' | 'inflight' | 'handedOff' | 'blocked'

export interface CellAddress {
  readonly rowId: string
  readonly fieldId: string
}
