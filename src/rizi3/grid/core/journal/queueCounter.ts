import { ledgerKey } from '../flush/dispatchLedger.ts'
import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { TableChange, TableContents } from '../storage/persistence.ts'
import { isPlace } from '../storage/recovery.ts'

/** What a table's queue remembers beside its entries. Never lowered, so that places rise across sessions. */
interface QueueCounter {
  /** The highest place ever given. */
  seq: number
  /** When writes left the queue, by opId. */
  superseded: Readonly<Record<string, number>>
}

export const QUEUE_COUNTER = 'queue-counter'

export function readCounter(commands: ReadonlyMap<string, unknown>): QueueCounter {
  const stored = commands.get(QUEUE_COUNTER) as Partial<QueueCounter> | undefined
  return { seq: isPlace(stored?.seq) ? stored!.seq! : 0, superseded: stored?.superseded ?? {} }
}

/** The highest place that the queue or its counter knows. */
export function lastPlace(ops: readonly JournalEntry[], counter: QueueCounter): number {
  return Math.max(counter.seq, ops.at(-1)?.seq ?? 0)
}

/** How long a write that was sent on its own is remembered after it left the queue. */
const REMEMBER_SENT_MS = 60 * 60 * 1000

/**
 * The change with marks for the writes that leave the queue with it. A host may hand back an old copy of the queue, and the
 * server doesn't know a write by its own opId when it was merged with others or cancelled.
 */
export function rememberGone<Result>(
  { ops, commands }: TableContents,
  change: TableChange<Result>,
  now: number,
): TableChange<Result> {
  if (!change.ops || change.ops === ops) return change
  const left = new Set(change.ops.map(entry => entry.opId))
  const gone = ops.filter(entry => !entry.view && !left.has(entry.opId)).map(entry => entry.opId)
  if (!gone.length) return change
  const { seq, superseded } = readCounter(change.commands?.has(QUEUE_COUNTER) ? change.commands : commands)
  const marks = gone.map(opId => {
    const wasSent = commands.has(ledgerKey('data', opId))
    return [opId, wasSent ? now - MAX_OPERATION_AGE_MS + REMEMBER_SENT_MS : now] as const
  })
  const counter = { seq, superseded: { ...recentMarks(superseded, now), ...Object.fromEntries(marks) } }
  return { ...change, commands: new Map([...(change.commands ?? []), [QUEUE_COUNTER, counter]]) }
}

export function recentMarks(superseded: QueueCounter['superseded'], now: number): QueueCounter['superseded'] {
  return Object.fromEntries(Object.entries(superseded).filter(([, at]) => at >= now - MAX_OPERATION_AGE_MS))
}
