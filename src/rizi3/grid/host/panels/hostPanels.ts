import { reportError, t } from '../../core/index.ts'
import type { ClosePanel, GridPanels, ValueInputRequest, ViewPanelRequest } from '../../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS, type GridOutEvent } from '../gridCommands.ts'
import { emitGridEvent } from '../gridEvents.ts'
import { describeFieldForHost, hostValue, readHostValue } from '../hostFields.ts'
import { openHostAttachmentSession } from './attachmentPanel.ts'
import { openPanelSession } from './panelSessions.ts'
import { openHostRow } from './rowPanel.ts'

/** The panels that the native app draws. It answers most of them with commands that name the table. */
export const hostPanels: GridPanels = {
  valueInputKinds: ['select', 'date', 'person', 'attachment'],
  valueInput: openValueOnce,
  rowDetail: openHostRow,
  addField({ tableId }) {
    emitGridEvent(GRID_OUT_EVENTS.fieldPanel, { tableId, field: null })
    return () => {}
  },
  fieldEdit({ tableId, field, siblings, changeTypeBlocked }) {
    emitGridEvent(GRID_OUT_EVENTS.fieldPanel, {
      tableId,
      field: describeFieldForHost(field),
      siblings: siblings.map(({ fieldId, name }) => ({ fieldId, name })),
      ...(changeTypeBlocked && { changeTypeBlocked }),
    })
    return () => {}
  },
  filter: request => openHostQuery(GRID_OUT_EVENTS.filterPanel, request, () => true),
  sort: request => openHostQuery(GRID_OUT_EVENTS.sortPanel, request, field => field.sort !== null),
  group: ({ getValue, ...request }) =>
    openHostQuery(
      GRID_OUT_EVENTS.groupPanel,
      // The host sends one group back, too.
      { ...request, getValue: () => getValue()[0] ?? null },
      field => field.group !== null,
    ),
}

/** In ms. */
const DOUBLE_CLICK = 500
let last: { cell: string; time: number; close: ClosePanel } | undefined

/** Each click of a double click asks for the panel. Of several, only the last could write what the user chooses. */
function openValueOnce(request: ValueInputRequest): ClosePanel {
  const cell = [request.tableId, request.rowId, request.field.fieldId].join()
  if (last?.cell !== cell || Date.now() - last.time > DOUBLE_CLICK) {
    const open = request.kind === 'attachment' ? openHostAttachmentSession : openHostValue
    last = { cell, time: Date.now(), close: open(request) }
  }
  return last.close
}

/** So long an app's panel may wait for what colleagues have set, in ms. */
const LONGEST_WAIT = 1000

function openHostQuery<Value>(
  name: GridOutEvent,
  { tableId, fields, getValue, refreshed }: Omit<ViewPanelRequest<Value>, 'onChange'>,
  isOffered: (field: ReturnType<typeof describeFieldForHost>) => boolean,
) {
  const described = fields.map(field => describeFieldForHost(field, true)).filter(isOffered)
  const waited = new Promise<void>(resolve => setTimeout(resolve, LONGEST_WAIT))
  void Promise.race([refreshed, waited]).then(() =>
    emitGridEvent(name, { tableId, fields: described, value: getValue() }),
  )
  return () => {}
}

/** Lets the host choose a cell's value. */
function openHostValue(request: ValueInputRequest) {
  const { kind, tableId, rowId, field, current, readonly = false } = request
  const { fieldId } = field
  const session = openPanelSession({
    kind: 'value',
    tableId,
    inEvent: GRID_IN_EVENTS.valueCommit,
    anchor: { rowId, fieldId },
    onResult(payload) {
      if (!('value' in payload)) return session.close()
      const fail = () => {
        const message = t('common.operation.failed.label')
        reportError({ kind: 'saveFailed', step: 'cell/host', message, detail: payload })
      }
      const value = readHostValue(field, payload.value)
      if (value === undefined || readonly || request.canEdit?.() === false) return fail()
      Promise.resolve(request.onSubmit(value)).catch(fail)
    },
  })
  const { sessionId } = session
  emitGridEvent(GRID_OUT_EVENTS.valuePanel, {
    tableId,
    sessionId,
    rowId,
    fieldId,
    kind,
    readonly,
    field: describeFieldForHost(field),
    value: hostValue(field, current),
  })
  return session.close
}
