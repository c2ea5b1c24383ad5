import { TARGET_REMOVED, UNKNOWN_KIND } from '../journal/blocked.ts'
import { changesLeft } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { type GridErrorReport, t } from '../runtime.ts'

type Refused = Pick<JournalEntry, 'request' | 'lastError' | 'supersededCells'>

/** Tells a person that the server doesn't take a write, with everything that it was about to change. */
export function refusedWrite(write: Refused): GridErrorReport {
  const { request, lastError = 'REFUSED' } = write
  return {
    kind: 'saveFailed',
    step: request.kind,
    message: lastError === TARGET_REMOVED || lastError === UNKNOWN_KIND ? notSaved() : lastError,
    detail: { cells: cellsIn(write), request, reason: lastError },
  }
}

/** Tells of the writes that waited too long to be sent. */
export function expiredWrites(entries: readonly JournalEntry[]): GridErrorReport {
  const detail = { count: entries.length, entries }
  return { kind: 'saveFailed', step: 'journal/expired', message: notSaved(), detail }
}

/** The host shows the message as it stands. The server's reasons are sentences; ours are only codes. */
const notSaved = () => t('common.operation.failed.label')

function cellsIn({ request, supersededCells }: Refused) {
  const cells = (rowId: string, values: Readonly<Record<string, unknown>>) =>
    Object.entries(values).map(([fieldId, value]) => ({ rowId, fieldId, value }))
  if (request.kind === 'row/update-cells') {
    return changesLeft({ request, supersededCells }).flatMap(({ rowId, values }) => cells(rowId, values))
  }
  return request.kind === 'row/create' ? cells(request.body.rowId, request.body.data) : []
}
