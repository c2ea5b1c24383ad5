import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { blocked, isConfirmed, TARGET_REMOVED } from '../journal/blocked.ts'
import { changesLeft, isCellWrite } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { GridRow } from '../model/row.ts'
import type { TableContents } from '../storage/persistence.ts'
import { findMade } from './findMade.ts'
import { type Naming, renameMade } from './ownWrites.ts'

/** What changes in the cached rows when a snapshot takes their place. Rows of this table that are newer here stay. */
export function mergeSnapshot(
  cached: ReadonlyMap<string, GridRow>,
  snapshot: readonly GridRow[],
  isSameTable: boolean,
): Map<string, GridRow | null> {
  const changed = new Map<string, GridRow | null>()
  const missing = new Set(cached.keys())
  for (const row of snapshot) {
    const before = cached.get(row.rowId)
    missing.delete(row.rowId)
    const isNewerHere =
      isSameTable && before && (before.deleted ? before.rev >= row.rev : before.rev > row.rev)
    if (!isNewerHere && !(before && isSameRow(before, row))) changed.set(row.rowId, row)
  }
  for (const rowId of missing) changed.set(rowId, null)
  return changed
}

function isSameRow(a: GridRow, b: GridRow): boolean {
  const isSame = a.rev === b.rev && a.sortKey === b.sortKey && !a.deleted
  return isSame && isEqualJson(a.data, b.data)
}

/** Every live row has to have its place. */
export function lacksSortKeys(rows: Iterable<GridRow | null>): boolean {
  for (const row of rows) if (row && !row.deleted && !row.sortKey) return true
  return false
}

/**
 * The queue once the rows hold everything that the server had when the queue was as `before`. What was confirmed then goes. A cell write whose
 * event never came and whose values aren't there stored nothing: its row or columns were gone. `lostColumns` are new columns
 * that the server had made and that are gone again.
 */
export function settleConfirmed(contents: TableContents, before: readonly JournalEntry[], naming: Naming) {
  const settled = { ops: contents.ops, commands: new Map<string, unknown>(), hasSettled: false }
  const lostColumns: RequestOf<'field/create'>[] = []
  const known = new Set(before.filter(isConfirmed).map(entry => entry.opId))
  const isKnown = (entry: JournalEntry) => isConfirmed(entry) && known.has(entry.opId)
  if (!known.size) return { ...settled, lostColumns }

  for (const entry of contents.ops.filter(isKnown)) {
    const { request } = entry
    if (request.kind !== 'field/create' && request.kind !== 'row/create') continue
    const commands = new Map([...contents.commands, ...settled.commands])
    const id = findMade({ ...contents, commands }, entry)
    if (request.kind === 'row/create') {
      if (id) renameMade(settled, 'row', request.body.rowId, id, naming)
    } else if (id) renameMade(settled, 'field', request.body.fieldId, id, naming)
    else lostColumns.push(request)
  }
  const deleted = contents.ops
    .filter(isKnown)
    .flatMap(({ request }) => (request.kind === 'row/delete' ? request.body.rowIds : []))
  settled.ops = settled.ops.flatMap(entry => {
    if (!isKnown(entry)) return entry
    return isVisible(entry, contents.rows, deleted) ? [] : blocked(entry, TARGET_REMOVED)
  })
  return { ...settled, lostColumns }
}

/**
 * Whether the rows hold a write. The server stores all cells of a row or none, and some may have changed since. Nobody misses
 * it in rows that the same person has deleted.
 */
function isVisible(
  entry: JournalEntry,
  rows: ReadonlyMap<string, GridRow>,
  deleted: readonly string[],
): boolean {
  if (!isCellWrite(entry)) return true
  return changesLeft(entry).every(({ rowId, values }) => {
    const row = rows.get(rowId)
    const holds = ([fieldId, value]: [string, unknown]) =>
      isEqualJson(row?.data[fieldId] ?? null, value ?? null)
    return row && !row.deleted ? Object.entries(values).some(holds) : deleted.includes(rowId)
  })
}
