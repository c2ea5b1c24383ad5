import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { isPlace } from '../storage/recovery.ts'

/** What a table's queue remembers beside its entries. Never lowered, so that places rise across sessions. */
export interface QueueCounter {
  /** The highest place ever given. */
  seq: number
  /** When writes were dropped because later ones covered all of their cells, by opId. */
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

export function markSuperseded(
  counter: QueueCounter,
  seq: number,
  dropped: readonly string[],
  now: number,
): QueueCounter {
  const recent = Object.entries(counter.superseded).filter(([, at]) => at >= now - MAX_OPERATION_AGE_MS)
  return { seq, superseded: Object.fromEntries([...recent, ...dropped.map(opId => [opId, now] as const)]) }
}
