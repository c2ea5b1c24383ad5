import { type DispatchOf, ledgerKey } from '../flush/dispatchLedger.ts'
import { boundAttempt, isCellWrite, withoutStoredRows } from '../journal/cellWrites.ts'
import { rememberRename, renameFieldIn, renameRowIn } from '../journal/renames.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { normalizeOp } from '../model/realtimeOp.ts'
import type { TableContents } from '../storage/persistence.ts'

/** What a new name needs. */
export interface Naming {
  now: number
  newOpId(): string
}

interface Settled {
  ops: readonly JournalEntry[]
  commands: Map<string, unknown>
  /** Whether a write left the queue: those behind it may be sent now. */
  hasSettled: boolean
}

/**
 * An event that names one of our writes proves that the server has it. So the write leaves the queue, whether its answer
 * is lost or still under way, and a new row or column is known by its server id from then on.
 */
export function settleByEvents(
  { ops, commands }: Pick<TableContents, 'ops' | 'commands'>,
  events: readonly unknown[],
  { now, newOpId }: Naming,
): Settled {
  const settled: Settled = { ops, commands: new Map(), hasSettled: false }
  if (!ops.length) return settled
  for (const event of events) {
    const op = normalizeOp(event)
    if (!op?.opId) continue
    // How a view's write ended is told by its answer.
    const covered = [...entriesOf(settled.ops, commands, op.opId)].filter(entry => !isViewWrite(entry))
    const made = covered
      .map(entry => entry.request)
      .find(({ kind }) => kind === 'row/create' || kind === 'field/create')
    const madeField = made?.kind === 'field/create' ? op.changes?.fieldId : undefined
    // An event that doesn't say which column it made leaves that to the answer.
    const isUnnamed = made?.kind === 'field/create' && typeof madeField !== 'string'
    if (!covered.length || isUnnamed) continue
    settled.ops = settled.ops.flatMap(entry => {
      if (!covered.includes(entry)) return entry
      if (made || !isCellWrite(entry)) return []
      // Every changed row has an event of its own.
      return withoutStoredRows(entry, rowId => rowId === op.rowId) ?? []
    })
    settled.hasSettled = true
    if (made?.kind === 'row/create') renameMade(settled, 'row', made.body.rowId, op.rowId, { now, newOpId })
    if (made?.kind === 'field/create') {
      renameMade(settled, 'field', made.body.fieldId, madeField as string, { now, newOpId })
    }
  }
  return settled
}

const isViewWrite = ({ request }: JournalEntry) => request.kind.startsWith('view/')

/** The entries that the request with this opId settles; several may have left as one. */
export function entriesOf(
  ops: readonly JournalEntry[],
  commands: ReadonlyMap<string, unknown>,
  opId: string,
): Set<JournalEntry> {
  const record = commands.get(ledgerKey('data', opId)) as DispatchOf<'data'> | undefined
  const isCovered = (entry: JournalEntry) =>
    record ? record.covers.includes(entry.opId) : (boundAttempt(entry)?.body.opId ?? entry.opId) === opId
  return new Set(ops.filter(isCovered))
}

/** Everything that waits names a new row or column as the server does. */
export function renameMade(
  settled: Settled,
  what: 'row' | 'field',
  from: string,
  to: string,
  { now, newOpId }: Naming,
) {
  if (from === to) return
  settled.ops = settled.ops.map(entry =>
    what === 'row'
      ? renameRowIn(entry, from, to)
      : renameFieldIn(entry, from, to, { newOpId, preserveRecovery: false }),
  )
  for (const [key, value] of rememberRename(what, from, to, now)) settled.commands.set(key, value)
}
