import { TARGET_REMOVED, UNKNOWN_KIND } from '../journal/blocked.ts'
import type { WrittenCell } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { type GridErrorReport, t } from '../runtime.ts'

/** Tells a person that the server doesn't take a write, with the cells that are lost. */
export function refusedWrite(
  { request, lastError = 'REFUSED' }: Pick<JournalEntry, 'request' | 'lastError'>,
  cells: readonly WrittenCell[] = [],
): GridErrorReport {
  return {
    kind: 'saveFailed',
    step: request.kind,
    message: lastError === TARGET_REMOVED || lastError === UNKNOWN_KIND ? notSaved() : lastError,
    detail: { cells, request, reason: lastError },
  }
}

/** Tells of cells that can't be stored because their column is gone. */
export function lostCells(cells: readonly WrittenCell[]): GridErrorReport {
  const detail = { cells, reason: TARGET_REMOVED }
  return { kind: 'saveFailed', step: 'row/update-cells', message: notSaved(), detail }
}

/** Tells of the writes that waited too long to be sent. */
export function expiredWrites(entries: readonly JournalEntry[]): GridErrorReport {
  const detail = { count: entries.length, entries }
  return { kind: 'saveFailed', step: 'journal/expired', message: notSaved(), detail }
}

/** The host shows the message as it stands. The server's reasons are sentences; ours are only codes. */
const notSaved = () => t('common.operation.failed.label')
