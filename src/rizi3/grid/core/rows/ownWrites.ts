import { type DispatchOf, ledgerKey } from '../flush/dispatchLedger.ts'
import { rememberRename, renameRowIn } from '../journal/renames.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { normalizeOp } from '../model/realtimeOp.ts'

/** The server named a row or field that was made here. */
export interface Renamed {
  from: string
  to: string
}

interface Settled {
  ops: readonly JournalEntry[]
  commands: Map<string, unknown>
  renamed: Renamed[]
}

/**
 * An event that names one of our writes proves that the server has it. So the write leaves the queue, whether its answer
 * is lost or still under way, and a new row is known by its server id from the start.
 */
export function settleByEvents(
  ops: readonly JournalEntry[],
  commands: ReadonlyMap<string, unknown>,
  events: readonly unknown[],
  now: number,
): Settled {
  const settled: Settled = { ops, commands: new Map(), renamed: [] }
  if (!ops.length) return settled
  for (const event of events) {
    const op = normalizeOp(event)
    if (!op?.opId || !op.rowId) continue
    const covered = entriesOf(settled.ops, commands, op.opId)
    if (!covered.size) continue
    const made = [...covered].find(entry => entry.request.kind === 'row/create')
    settled.ops = settled.ops.filter(entry => !covered.has(entry))
    const from = made?.request.kind === 'row/create' && made.request.body.rowId
    if (from && from !== op.rowId) renameRow(settled, { from, to: op.rowId }, now)
  }
  return settled
}

/** The entries that the request with this opId settles; several may have left as one. */
export function entriesOf(
  ops: readonly JournalEntry[],
  commands: ReadonlyMap<string, unknown>,
  opId: string,
): Set<JournalEntry> {
  const record = commands.get(ledgerKey('data', opId)) as DispatchOf<'data'> | undefined
  const isCovered = (entry: JournalEntry) =>
    record ? record.covers.includes(entry.opId) : (entry.cellAttempt?.body.opId ?? entry.opId) === opId
  return new Set(ops.filter(isCovered))
}

export function renameRow(settled: Settled, { from, to }: Renamed, now: number) {
  settled.ops = settled.ops.map(entry => renameRowIn(entry, from, to))
  for (const [key, value] of rememberRename('row', from, to, now)) settled.commands.set(key, value)
  settled.renamed.push({ from, to })
}
