import { changesLeft } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridErrorReport } from '../runtime.ts'

type Refused = Pick<JournalEntry, 'request' | 'lastError' | 'supersededCells'>

/** Tells a person that the server doesn't take a write, with everything that it was about to change. */
export function refusedWrite(write: Refused): GridErrorReport {
  const { request, lastError = 'REFUSED' } = write
  return {
    kind: 'saveFailed',
    step: request.kind,
    message: lastError,
    detail: { cells: cellsIn(write), request },
  }
}

function cellsIn({ request, supersededCells }: Refused) {
  const cells = (rowId: string, values: Readonly<Record<string, unknown>>) =>
    Object.entries(values).map(([fieldId, value]) => ({ rowId, fieldId, value }))
  if (request.kind === 'row/update-cells') {
    return changesLeft({ request, supersededCells }).flatMap(({ rowId, values }) => cells(rowId, values))
  }
  return request.kind === 'row/create' ? cells(request.body.rowId, request.body.data) : []
}
