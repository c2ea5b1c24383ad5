import { ledgerKey } from '../flush/dispatchLedger.ts'
import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { TableChange, TableContents } from '../storage/persistence.ts'
import { isPlace } from '../storage/recovery.ts'

type Commands = ReadonlyMap<string, unknown>

interface QueueCounter {
  /** The highest place ever given. Never lowered, so that places rise across sessions. */
  seq: number
  /** When writes left the queue, by opId. Earlier builds kept all of them here. */
  superseded?: Readonly<Record<string, number>>
}

/** Writes that left the queue in one step. */
interface GoneWrites {
  opIds: readonly string[]
  /** When they may be forgotten. */
  until: number
}

export const QUEUE_COUNTER = 'queue-counter'
const GONE = 'gone:'

export function readCounter(commands: Commands): QueueCounter {
  const stored = commands.get(QUEUE_COUNTER) as Partial<QueueCounter> | undefined
  return { ...stored, seq: isPlace(stored?.seq) ? stored!.seq! : 0 }
}

/** The highest place that the queue or its counter knows. */
export function lastPlace(ops: readonly JournalEntry[], counter: QueueCounter): number {
  return Math.max(counter.seq, ops.at(-1)?.seq ?? 0)
}

/** How long a write that was sent on its own is remembered after it left the queue. */
const REMEMBER_SENT_MS = 60 * 60 * 1000

/**
 * The change with a record of the writes that leave the queue with it. A host may hand back an old copy of the queue, and
 * the server doesn't know a write by its own opId when it was merged with others or cancelled.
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
  const wasSent = (opId: string) => commands.has(ledgerKey('data', opId))
  const records = [
    ...recordOf(gone.filter(wasSent), now + REMEMBER_SENT_MS),
    ...recordOf(
      gone.filter(opId => !wasSent(opId)),
      now + MAX_OPERATION_AGE_MS,
    ),
  ]
  return { ...change, commands: new Map([...(change.commands ?? []), ...records]) }
}

function recordOf(opIds: readonly string[], until: number): [string, GoneWrites][] {
  return opIds.length ? [[`${GONE}${opIds[0]}`, { opIds, until }]] : []
}

const goneWrites = (commands: Commands) =>
  [...commands].filter(([key]) => key.startsWith(GONE)) as [string, GoneWrites][]

/** The opIds of writes that have left the queue. */
export function readGone(commands: Commands): string[] {
  const earlier = Object.keys(readCounter(commands).superseded ?? {})
  return [...earlier, ...goneWrites(commands).flatMap(([, { opIds }]) => opIds)]
}

/** Forgets what nobody hands back any more, and makes a record of the list of earlier builds; as changes of the commands. */
export function tidyGone(commands: Commands, now: number): Map<string, unknown> {
  const old = goneWrites(commands).filter(([, { until }]) => until < now)
  const changes = new Map<string, unknown>(old.map(([key]) => [key, undefined]))
  const { superseded, ...counter } = readCounter(commands)
  if (!superseded) return changes
  changes.set(QUEUE_COUNTER, counter)
  for (const [key, record] of recordOf(Object.keys(superseded), now + MAX_OPERATION_AGE_MS))
    changes.set(key, record)
  return changes
}
