import { getOrAdd } from '../../../../common/getOrAdd.ts'
import type { CellAddress, JournalEntry } from '../model/journalEntry.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRequest, RequestOf, RowChange } from '../model/request.ts'
import type { Cells, CellValue } from '../model/row.ts'

type CellWrite = JournalEntry & { readonly request: RequestOf<'row/update-cells'> }

export function isCellWrite(entry: JournalEntry): entry is CellWrite {
  return entry.request.kind === 'row/update-cells'
}

/** The attempt of this write that may have reached the server: only exactly that one is ever sent again. */
export function boundAttempt(entry: JournalEntry): RequestOf<'row/update-cells'> | undefined {
  return entry.cellRolledBack ? undefined : (entry.cellAttempt ?? entry.mergedAttempt)
}

export const isAttemptBound = (entry: JournalEntry) => boundAttempt(entry) !== undefined

/** What such a write sends: its bound attempt, else its request without the cells that later writes replaced. */
export function requestToSend(entry: JournalEntry): GridRequest {
  const attempt = boundAttempt(entry)
  if (attempt) return attempt
  if (!isCellWrite(entry) || !entry.supersededCells?.length) return entry.request
  return { ...entry.request, body: { ...entry.request.body, changes: changesLeft(entry) } }
}

/** What a cell write still has to say after later ones replaced cells of it. */
export function changesLeft({
  request,
  supersededCells = [],
}: Pick<CellWrite, 'request' | 'supersededCells'>): readonly RowChange[] {
  return supersededCells.length
    ? remainingChanges(request.body.changes, supersededCells)
    : request.body.changes
}

export interface WrittenCell extends CellAddress {
  readonly value: CellValue
}

/** Every cell that an entry still has to bring to the server, also those of a new row. */
export function writtenCells(entry: JournalEntry): WrittenCell[] {
  const { request } = entry
  const cells = (rowId: string, values: Cells) =>
    Object.entries(values).map(([fieldId, value]) => ({ rowId, fieldId, value }))
  if (isCellWrite(entry)) return changesLeft(entry).flatMap(({ rowId, values }) => cells(rowId, values))
  return request.kind === 'row/create' ? cells(request.body.rowId, request.body.data) : []
}

/** The changes without some cells. A change that loses all of its values goes, too. */
export function remainingChanges(
  changes: readonly RowChange[],
  without: readonly CellAddress[],
): RowChange[] {
  return changes.flatMap(change => {
    const gone = new Set(without.filter(cell => cell.rowId === change.rowId).map(cell => cell.fieldId))
    const values = Object.entries(change.values).filter(([fieldId]) => !gone.has(fieldId))
    return values.length ? { rowId: change.rowId, values: Object.fromEntries(values) } : []
  })
}

/** The write once the server has stored its cells in some rows; null when none is left. */
export function withoutStoredRows(entry: CellWrite, isStored: (rowId: string) => boolean): CellWrite | null {
  const changes = changesLeft(entry)
  const stored = changes
    .filter(change => isStored(change.rowId))
    .flatMap(({ rowId, values }) => Object.keys(values).map(fieldId => ({ rowId, fieldId })))
  if (!remainingChanges(changes, stored).length) return null
  return { ...entry, supersededCells: [...(entry.supersededCells ?? []), ...stored] }
}

/** An entry that lost its say over some cells; `next` is null when nothing of it is left. */
export interface SupersededEntry {
  opId: string
  next: JournalEntry | null
}

/**
 * The queue with further writes at its end. Cells that they write are taken from the earlier writes, so that a burst of
 * edits to one cell leaves one value to send. An earlier write that has lost every cell goes, unless it may have been sent.
 */
export function supersedeCells(
  entries: readonly JournalEntry[],
  added: readonly JournalEntry[],
): { ops: JournalEntry[]; changes: SupersededEntry[] } {
  const latest = latestWrites(added)
  const changes: SupersededEntry[] = []
  const ops = [...entries, ...added].flatMap(entry => {
    const lost = latest.size ? cellsLostBy(entry, latest) : []
    if (!lost.length) return entry
    const next: CellWrite = {
      ...(entry as CellWrite),
      supersededCells: [...(entry.supersededCells ?? []), ...lost],
    }
    const isKept = isAttemptBound(entry) || changesLeft(next).length
    changes.push({ opId: entry.opId, next: isKept ? next : null })
    return isKept ? next : []
  })
  return { ops, changes }
}

/** For each row and field the place in the queue of the last of these writes. */
type LatestWrites = Map<string, Map<string, number>>

function latestWrites(entries: readonly JournalEntry[]): LatestWrites {
  const latest: LatestWrites = new Map()
  for (const { request, seq } of entries.filter(isCellWrite)) {
    for (const { rowId, values } of request.body.changes) {
      const row = getOrAdd(latest, rowId, () => new Map<string, number>())
      for (const fieldId of Object.keys(values)) row.set(fieldId, seq)
    }
  }
  return latest
}

function cellsLostBy(entry: JournalEntry, latest: LatestWrites): CellAddress[] {
  if (!isCellWrite(entry) || entry.status === 'blocked') return []
  return entry.request.body.changes.flatMap(({ rowId, values }) => {
    const row = latest.get(rowId)
    if (!row) return []
    const isNew = (fieldId: string) =>
      !entry.supersededCells?.some(cell => cell.rowId === rowId && cell.fieldId === fieldId)
    return Object.keys(values)
      .filter(fieldId => (row.get(fieldId) ?? 0) > entry.seq && isNew(fieldId))
      .map(fieldId => ({ rowId, fieldId }))
  })
}

/** What shows an entry when its table opens from the cache: without the cells that later writes replaced. */
export function effectivePatch(entry: JournalEntry): StorePatch | null {
  const { patch, supersededCells = [] } = entry
  if (patch?.kind !== 'setCells' || !supersededCells.length) return patch
  const [left] = remainingChanges([patch], supersededCells)
  return left ? { ...patch, values: left.values } : { kind: 'noop' }
}
