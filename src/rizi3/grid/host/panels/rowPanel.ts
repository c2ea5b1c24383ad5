import { isRecord } from '../../../../common/isRecord.ts'
import { type Cells, type GridField, isReadonlyField, reportError, t } from '../../core/index.ts'
import type { GridPanels, RowDetailRequest } from '../../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from '../gridCommands.ts'
import { emitGridEvent, type GridPayload } from '../gridEvents.ts'
import { describeFieldForHost, hostRowValues, readHostValue } from '../hostFields.ts'
import { toHostHistory } from '../rowCommands.ts'
import { ATTACHMENT_LIMITS, validateAttachmentList } from './attachmentList.ts'
import { heardCells, noteHeard } from './heardRow.ts'
import { GridBridgeError, openPanelSession } from './panelSessions.ts'

/** Lets the host show a row in full and change it. */
export const openHostRow: NonNullable<GridPanels['rowDetail']> = request => {
  const { rowId = null, tableId, fields, values, canPrev, canNext, loadHistory } = request
  const session = openPanelSession({
    kind: 'row',
    tableId,
    inEvent: GRID_IN_EVENTS.rowCommit,
    anchor: { rowId },
    onResult: payload => void act(request, payload).catch(report),
  })
  const cells = hostRowValues(fields, values)
  noteHeard(rowId, cells, true)
  emitGridEvent(GRID_OUT_EVENTS.rowPanel, {
    tableId,
    sessionId: session.sessionId,
    rowId,
    canPrev,
    canNext,
    fields: fields.map(field => describeFieldForHost(field)),
    values: cells,
    history: null,
  })
  if (rowId !== null && loadHistory) {
    loadHistory({}).then(
      page => {
        if (session.isActive())
          emitGridEvent(GRID_OUT_EVENTS.row, { tableId, rowId, history: toHostHistory(page) })
      },
      () => {},
    )
  }
  return session.close
}

async function act(request: RowDetailRequest, payload: GridPayload) {
  const { rowId = null, canEdit, onSubmit, onDelete, onNavigate } = request
  const { action, changes = {}, direction } = payload
  if ((action === 'commit' || action === 'delete') && canEdit?.() === false) {
    throw new GridBridgeError('PERMISSION_DENIED', t('memo.database.host.readonly'))
  }
  if (action === 'commit') {
    const { cells, refused } = validateRowChanges(request, changes)
    const seen = heardCells(rowId)
    noteHeard(rowId, { ...seen, ...cells })
    if (Object.keys(cells).length) await onSubmit(cells, seen)
    if (refused.length) throw new Error(t('memo.database.host.partlysaved', { names: refused.join(', ') }))
  } else if (action === 'delete') onDelete?.()
  else if (action === 'navigate') {
    if (direction === 'prev' || direction === 'next') onNavigate?.(direction)
  } else if (action !== 'close') {
    console.warn(`[grid] ${GRID_IN_EVENTS.rowCommit} 的 action 无法识别，已忽略`, payload)
  }
}

/** The cells that can be written, and the names of the columns that take no such value, or none at all by now. */
function validateRowChanges(
  { fields, getFields, currentId = id => id }: RowDetailRequest,
  changes: unknown,
): { cells: Cells; refused: string[] } {
  if (!isRecord(changes)) throw new GridBridgeError('INVALID_PAYLOAD')
  const present = new Map((getFields?.() ?? fields).map(field => [field.fieldId, field]))
  const cells: Record<string, unknown> = {}
  const refused: string[] = []
  for (const [id, value] of Object.entries(changes)) {
    const field = present.get(currentId(id))
    const stored = field && readCell(field, value)
    if (field && stored !== undefined) cells[field.fieldId] = stored
    else refused.push(field?.name ?? fields.find(each => each.fieldId === id)?.name ?? id)
  }
  return { cells, refused }
}

function readCell(field: GridField, value: unknown) {
  if (isReadonlyField(field)) return undefined
  if (field.uidt !== 'ATTACHMENT') return readHostValue(field, value)
  return validateAttachmentList(value || [], ATTACHMENT_LIMITS, true)
}

function report(error: Error) {
  reportError({ kind: 'saveFailed', step: 'row/attachments', message: error.message, detail: error })
}
