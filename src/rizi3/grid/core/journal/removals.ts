import type { JournalEntry } from '../model/journalEntry.ts'
import { dropFieldFromViewWrite } from '../query/viewWrites.ts'
import type { TableContents } from '../storage/persistence.ts'
import { blocked, TARGET_REMOVED } from './blocked.ts'
import {
  isAttemptBound,
  isCellWrite,
  remainingChanges,
  type WrittenCell,
  writtenCells,
} from './cellWrites.ts'
import { rekeyed } from './rekey.ts'
import { fieldIdsOf } from './remapRequest.ts'

/** A cell of a write, with the write's opId. */
export interface LateCell extends WrittenCell {
  opId: string
}

/** The cells of new writes whose column is neither there nor about to be: another page may have learned that it is gone. */
export function cellsWithoutColumn(
  { meta, ops }: Pick<TableContents, 'meta' | 'ops'>,
  added: readonly JournalEntry[],
): LateCell[] {
  if (!meta?.fields.length) return []
  const known = new Set(meta.fields.map(field => field.fieldId))
  const cells = added.flatMap(entry => writtenCells(entry).map(cell => ({ ...cell, opId: entry.opId })))
  if (cells.every(cell => known.has(cell.fieldId))) return []
  for (const { request, status } of [...ops, ...added]) {
    const isComing = request.kind === 'field/create' || request.kind === 'field/restore'
    if (isComing && status !== 'blocked') known.add(request.body.fieldId)
  }
  return cells.filter(cell => !known.has(cell.fieldId))
}

/** Whether a write restores a deleted field. */
export function restoresField({ request }: JournalEntry, fieldId: string): boolean {
  return request.kind === 'field/restore' && request.body.fieldId === fieldId
}

/**
 * An entry after one of the table's fields was removed: without that field, blocked when it wrote nothing else, or null
 * when nobody misses it. What may have been sent stays as it was, because it has to be repeated like that.
 */
export function withoutField(
  entry: JournalEntry,
  fieldId: string,
  newOpId: () => string,
): JournalEntry | null {
  const { request } = entry
  if (entry.status === 'blocked' || entry.view || !fieldIdsOf(request).includes(fieldId)) return entry
  switch (request.kind) {
    case 'row/update-cells': {
      if (isAttemptBound(entry)) return entry
      const cells = request.body.changes.map(({ rowId }) => ({ rowId, fieldId }))
      const changes = remainingChanges(request.body.changes, cells)
      if (!changes.length) return blocked(entry, TARGET_REMOVED)
      return { ...entry, request: { ...request, body: { ...request.body, changes } } }
    }
    case 'row/create': {
      const { [fieldId]: _, ...data } = request.body.data
      return { ...entry, request: { ...request, body: { ...request.body, data } } }
    }
    case 'view/config': {
      const body = dropFieldFromViewWrite(request.body, fieldId)
      return body && rekeyed({ ...entry, request: { ...request, body } }, newOpId())
    }
    case 'field/update':
    case 'field/delete':
    case 'field/convert':
      return null
    default:
      return entry
  }
}

/** An entry after a row was deleted by a later write: without that row, or null when it was about nothing else. */
export function withoutRow(entry: JournalEntry, rowId: string): JournalEntry | null {
  const { request } = entry
  if (entry.status === 'blocked') return entry
  if (request.kind === 'row/create') return request.body.rowId === rowId ? null : entry
  if (!isCellWrite(entry) || !entry.request.body.changes.some(change => change.rowId === rowId)) return entry
  const changes = entry.request.body.changes.filter(change => change.rowId !== rowId)
  return changes.length
    ? { ...entry, request: { ...entry.request, body: { ...entry.request.body, changes } } }
    : null
}
