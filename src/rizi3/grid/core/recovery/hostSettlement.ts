/*
 * Settles a table's queued writes by the host's confirmations, matched by `opId`. View operations
 * go first, one by one through the draft workspace; all other writes are then settled in a single
 * transaction over rows, queue and meta. After that, ids that the server replaced are remapped in
 * what remains, and dispatch records that are fully answered are removed. Each stage checks again
 * that the page still holds the same identity and throws if not, so a run can end between stages.
 */
import type { DispatchRecord } from '../flush/dispatchLedger.ts'
import { DISPATCH_PREFIX } from '../flush/dispatchLedger.ts'
import { blocked } from '../journal/blocked.ts'
import { requestToSend, writtenCells } from '../journal/cellWrites.ts'
import { createOpJournal } from '../journal/opJournal.ts'
import { fieldIdsOf, rowIdsOf } from '../journal/remapRequest.ts'
import { generateObjectId } from '../model/ids.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { GridView } from '../model/view.ts'
import { acknowledgedRows } from '../rows/acknowledge.ts'
import { answeredColumn } from '../rows/answeredColumn.ts'
import { emptyMeta } from '../storage/makeRoom.ts'
import type { GridPersistence, TableContents } from '../storage/persistence.ts'
import { createViewDraftWorkspace } from '../views/draftWorkspace.ts'
import { makesView } from '../views/viewWork.ts'

/** What the host did with writes that it had taken over. */
export interface Confirmation {
  opIds: readonly string[]
  outcome: 'success' | 'cancelled'
  /** What a view operation came to. */
  view?: GridView
  /** An id of this device that the server replaced. */
  mapping?: { kind: 'row' | 'field'; from: string; to: string }
}

/**
 * Marks both failed view operations and blocked journal entries, so that writes given up by the
 * host can be told from other failures.
 */
const CANCELLED = 'CANCELLED'

/**
 * Takes over what the host did with a table's writes. What it brought to the server stays visible until the next full
 * reading; what it gave up stays in the queue, so that the user is told.
 */
export async function applyHostSettlement(
  persistence: GridPersistence,
  { localTableId: tableId, clientId }: { localTableId: string; clientId: string },
  confirmations: readonly Confirmation[],
  isCurrent: () => boolean,
): Promise<void> {
  // Called again after waits, since the binding can change during any of them.
  function assertCurrent() {
    if (!isCurrent()) throw new Error('Grid recovery identity changed')
  }
  // One confirmation can cover several writes, so it is spread out to one entry per `opId`. If an
  // id occurs twice, the later confirmation wins.
  const outcomes = new Map(confirmations.flatMap(each => each.opIds.map(opId => [opId, each] as const)))
  const workspace = createViewDraftWorkspace({
    tableId,
    persistence,
    newId: generateObjectId,
    clientId,
    isAllowed: isCurrent,
    isCurrent,
  })
  const journal = createOpJournal({ persistence, tableId, clientId, preserveRecovery: true })

  for (const { opId, view: operation } of await journal.listAll()) {
    const confirmation = outcomes.get(opId)
    if (!operation || !confirmation) continue
    assertCurrent()
    const { operationId, dispatched, intent } = operation
    const { outcome, view } = confirmation
    if (outcome === 'cancelled') {
      await workspace.fail(operationId, opId, { code: CANCELLED, retryable: false })
      continue
    }
    // The host sent this operation, so the draft may not know that it ever left. It is marked as
    // dispatched before its result is recorded and confirmed.
    if (!dispatched) await workspace.markDispatched(operationId, opId)
    if (view) await workspace.recordResult(operationId, opId, { view })
    // Only an intent that makes a view passes on the id the server gave it.
    await workspace.confirm(operationId, opId, makesView(intent) ? view?.viewId : undefined)
  }

  await persistence.tableTransaction(
    tableId,
    contents => {
      // Checked inside the transaction too, because the identity may have changed while it waited
      // to start. Throwing here comes before any new contents are returned.
      assertCurrent()
      const { meta = emptyMeta(tableId) } = contents
      return { ...settledBy({ ...contents, meta }, outcomes), result: undefined }
    },
    { strict: true },
  )
  // Runs after the settling, so that writes still in the queue point to the server's ids. Without
  // it, an edit to a row made here would name an id that the server has replaced.
  for (const { mapping } of confirmations) {
    if (!mapping || mapping.from === mapping.to) continue
    assertCurrent()
    const { kind, from, to } = mapping
    if (kind === 'row') await journal.remapRowId(from, to)
    else {
      await workspace.remapFieldId(from, to)
      await journal.remapFieldId(from, to)
    }
  }
  for (const { key, value } of await persistence.commandLog.list(tableId, DISPATCH_PREFIX)) {
    assertCurrent()
    // A record that covers two writes stays while only one of them has an outcome.
    if ((value as DispatchRecord).covers.every(opId => outcomes.has(opId)))
      await persistence.commandLog.remove(tableId, key)
  }
}

function settledBy(
  { rows, ops, meta }: TableContents & { meta: GridTableMeta },
  outcomes: ReadonlyMap<string, Confirmation>,
) {
  const changed = new Map<string, GridRow>()
  let { fields } = meta
  // View operations are left out here, as the workspace has already dealt with them.
  const settled = ops.filter(entry => outcomes.has(entry.opId) && !entry.view)
  for (const entry of settled) {
    const { outcome, mapping } = outcomes.get(entry.opId)!
    // Writes that the host gave up, or that were blocked already, don't change what is shown.
    if (outcome !== 'success' || entry.status === 'blocked') continue
    // Rebuilt for each write, so that a later one builds on the earlier: if two writes change
    // different cells of one row, the second starts from the row with the first already in it.
    const now = new Map([...rows, ...changed])
    const { request } = entry
    if (request.kind.startsWith('row/')) {
      for (const [rowId, row] of shownRows(now, entry, mapping?.to)) changed.set(rowId, row)
    } else if (request.kind.startsWith('field/')) {
      const after = answeredColumn({ rows: now, fields }, request, [entry], undefined)
      // The column takes the server's id here already, in the same transaction that stores its
      // rows.
      fields = after.fields.map(field =>
        mapping && field.fieldId === mapping.from ? { ...field, fieldId: mapping.to } : field,
      )
      for (const [rowId, row] of after.rows) changed.set(rowId, row)
    }
  }
  return {
    rows: changed,
    ops: ops.flatMap(entry => {
      // Entries without an outcome, and view operations, pass through untouched. Of the settled
      // ones, only a missed cancellation stays, as blocked; the others leave the queue.
      if (!settled.includes(entry)) return entry
      const isGivenUp = outcomes.get(entry.opId)!.outcome === 'cancelled' && isMissed(entry, settled)
      return isGivenUp ? blocked(entry, CANCELLED) : []
    }),
    meta: { ...meta, fields, needsCalibration: true, calibrationReason: 'host-settlement' },
  }
}

/** The rows with what a write did to them. Their revisions stay as they are: the next reading brings the server's. */
function shownRows(
  rows: ReadonlyMap<string, GridRow>,
  entry: JournalEntry,
  madeId: string | undefined,
): Iterable<[string, GridRow]> {
  const request = requestToSend(entry)
  // A created row that is already here, under the server's id or its own, isn't added again.
  if (request.kind === 'row/create' && rows.has(madeId ?? request.body.rowId)) return []
  const patch = entry.patch?.kind === 'insertRow' ? entry.patch.record : undefined
  // Builds the answer that the server would have given, from what this device knows. It carries no
  // revisions, and a new row's `sortKey` comes from the local patch. Other kinds of request get
  // null.
  const answer =
    request.kind === 'row/update-cells'
      ? request.body.changes.map(({ rowId }) => ({ rowId }))
      : request.kind === 'row/create'
        ? { rowId: madeId ?? request.body.rowId, sortKey: patch?.sortKey }
        : null
  try {
    return acknowledgedRows(rows, request, answer)
  } catch {
    // Its row isn't on this device.
    return []
  }
}

/** Whether a write that the host gave up would have changed anything: not before its row or column was deleted. */
function isMissed(entry: JournalEntry, settled: readonly JournalEntry[]): boolean {
  // A cancelled write at seq 3 to row "r" isn't missed if a settled deletion of "r" has seq 5; a
  // deletion at seq 2 doesn't count. With several cells, one whose row and column both remain is
  // enough. A write without cells isn't missed.
  const cells = writtenCells(entry)
  const deletions = settled.filter(({ seq, request }) => seq > entry.seq && request.kind.endsWith('/delete'))
  const gone = new Set(deletions.flatMap(({ request }) => [...rowIdsOf(request), ...fieldIdsOf(request)]))
  return cells.some(({ rowId, fieldId }) => !gone.has(rowId) && !gone.has(fieldId))
}
