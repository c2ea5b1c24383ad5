import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridTableMeta } from '../model/table.ts'
import { partialViewWrite } from '../query/viewWrites.ts'
import { isPlace } from '../storage/recovery.ts'
import { UNKNOWN_KIND } from './blocked.ts'
import { isCellWrite } from './cellWrites.ts'
import { rekeyed } from './rekey.ts'

interface Options {
  now: number
  newOpId(): string
  /** Somebody else will take the queue over: entries neither expire nor come back from the native app. */
  preserveRecovery: boolean
  meta: GridTableMeta | undefined
}

/** The queue as a new session finds it usable, and the writes that were too old to keep. */
export function reviveQueue(
  ops: readonly JournalEntry[],
  options: Options,
): { ops: JournalEntry[]; expired: JournalEntry[] } {
  const tooOld = options.now - MAX_OPERATION_AGE_MS
  const isExpired = (entry: JournalEntry) =>
    !options.preserveRecovery && entry.createdAt < tooOld && entry.status !== 'blocked'
  const expired = ops.filter(entry => isExpired(entry) && !entry.view)
  const kept = ops
    .filter(entry => !expired.includes(entry))
    .map(entry => (isExpired(entry) ? blockedForAge(entry) : entry))
    .map(entry => upgradeViewWrite(entry, options))
    .map(entry => (isStale(entry, options.preserveRecovery) ? backToPending(entry) : entry))
  return { ops: renumbered(kept), expired }
}

function blockedForAge(entry: JournalEntry): JournalEntry {
  const code = 'OPERATION_STATE'
  return {
    ...entry,
    status: 'blocked',
    lastError: code,
    view: { ...entry.view!, error: { code, retryable: false } },
  }
}

/** Sent by a session that is gone, with a native app that is asked anew, or unknown to the build before. */
function isStale(entry: JournalEntry, preserveRecovery: boolean): boolean {
  if (entry.status === 'inflight') return true
  if (entry.status === 'blocked') return entry.lastError === UNKNOWN_KIND
  const mayBeApplied = isCellWrite(entry) && entry.cellAttempt !== undefined
  return entry.status === 'handedOff' && !preserveRecovery && !mayBeApplied
}

function backToPending(entry: JournalEntry): JournalEntry {
  const { nextRetryAt: _, ...pending } = { ...entry, status: 'pending' as const }
  return entry.status === 'handedOff' ? mayHaveLeft(pending) : boundToAttempt(pending)
}

function boundToAttempt(entry: JournalEntry): JournalEntry {
  if (!isCellWrite(entry) || entry.mergedAttempt) return entry
  return { ...entry, cellAttempt: entry.cellAttempt ?? entry.request }
}

/** A write that the native app may have uploaded counts as tried, so that it is neither merged with others nor cancelled. */
export function mayHaveLeft(entry: JournalEntry): JournalEntry {
  return entry.view ? entry : boundToAttempt({ ...entry, attempts: Math.max(entry.attempts, 1) })
}

/** Older versions saved a view's whole configuration at once; a field that such a write doesn't know would lose its place. */
export function upgradeViewWrite(
  entry: JournalEntry,
  { newOpId, meta }: Pick<Options, 'newOpId' | 'meta'>,
): JournalEntry {
  const { request } = entry
  if (request.kind !== 'view/config' || request.body.updateMask) return entry
  const body = partialViewWrite(request.body)
  const order = new Set([...(body.columnOrder ?? []), ...(meta?.fields ?? []).map(field => field.fieldId)])
  return rekeyed({ ...entry, request: { ...request, body: { ...body, columnOrder: [...order] } } }, newOpId())
}

/** Gives every entry a place above the one before it, where places are damaged. */
function renumbered(ops: readonly JournalEntry[]): JournalEntry[] {
  let last = 0
  return ops.map(entry => {
    const seq = isPlace(entry.seq) && entry.seq > last ? entry.seq : last + 1
    last = seq
    return seq === entry.seq ? entry : { ...entry, seq }
  })
}
