import { remainingChanges } from '../journal/cellWrites.ts'
import type { CellAddress, JournalEntry } from '../model/journalEntry.ts'
import type { GridErrorReport } from '../runtime.ts'

/** Tells a person that the server doesn't take a write, with everything that it was about to change. */
export function refusedWrite({
  request,
  lastError,
  supersededCells,
}: Pick<JournalEntry, 'request' | 'lastError' | 'supersededCells'>): GridErrorReport {
  return {
    kind: 'saveFailed',
    step: request.kind,
    message: lastError ?? 'REFUSED',
    detail: { cells: cellsIn(request, supersededCells), request },
  }
}

function cellsIn({ kind, body }: JournalEntry['request'], settled: readonly CellAddress[] = []) {
  const cells = (rowId: string, values: Readonly<Record<string, unknown>>) =>
    Object.entries(values).map(([fieldId, value]) => ({ rowId, fieldId, value }))
  if (kind === 'row/update-cells') {
    return remainingChanges(body.changes, settled).flatMap(change => cells(change.rowId, change.values))
  }
  return kind === 'row/create' ? cells(body.rowId, body.data) : []
}
