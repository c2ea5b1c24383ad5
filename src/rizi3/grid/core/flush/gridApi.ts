import { isRecord } from '../../../../common/isRecord.ts'
import type { ApiEnvelope, ChangesAnswer, SnapshotAnswer, TableAnswer } from '../model/answer.ts'
import { GRID_API, type GridOperation } from '../model/contract.ts'
import type { GridField } from '../model/field.ts'
import type { GridRequest } from '../model/request.ts'
import type { GridRow } from '../model/row.ts'
import type { GridView, ServerView, SharedViewConfig } from '../model/view.ts'
import { partialViewWrite, viewConfigFromServer } from '../query/viewWrites.ts'
import { type GridRuntime, getRuntime } from '../runtime.ts'
import { withinTime } from '../withinTime.ts'
import { NotSentError, type ServerAnswer, type ViewCommand } from './dispatchLedger.ts'

export type RequestFunction = NonNullable<GridRuntime['request']>

/** Asks the grid's server through the host, or through the given function. */
function callGrid<Data>(
  operation: GridOperation,
  body: object,
  request: RequestFunction | undefined = getRuntime().request,
): Promise<ApiEnvelope<Data | null>> {
  if (!request) return Promise.reject(new NotSentError('The grid has no way to its server'))
  const { __databaseTableId, tableId } = body as { __databaseTableId?: string; tableId?: string }
  const databaseTableId = __databaseTableId ?? tableId
  const answer = request({ url: GRID_API[operation], method: 'POST', data: body, databaseTableId })
  return withinTime(answer as Promise<ApiEnvelope<Data | null>>)
}

const operation =
  <Data>(name: GridOperation) =>
  (body: object, request?: RequestFunction) =>
    callGrid<Data>(name, body, request)

export const getGridTable = (tableId: string, request?: RequestFunction) =>
  callGrid<TableAnswer>('table/get', { tableId }, request)
export const getGridView = (viewId: string, request?: RequestFunction) =>
  callGrid<ServerView>('view/get', { viewId }, request)
export const getGridSyncSnapshot = (tableId: string, request?: RequestFunction) =>
  callGrid<SnapshotAnswer>('sync/snapshot', { tableId }, request)
export const getGridSyncChanges = operation<ChangesAnswer>('sync/changes')
export const getGridRowTimeline = operation<RowTimeline>('history/row-timeline')
export const createGridRow = operation('row/create')
export const updateGridRowCells = operation('row/update-cells')
export const deleteGridRows = operation('row/delete')
export const reorderGridRow = operation('row/reorder')
export const createGridField = operation<GridField>('field/create')
export const updateGridField = operation<GridField>('field/update')
export const deleteGridField = operation('field/delete')
export const convertGridField = operation<{ field: GridField }>('field/convert')
export const restoreGridField = operation<GridField>('field/restore')
export const createGridView = operation<GridView>('view/create')
export const updateGridView = operation<GridView>('view/update')
export const duplicateGridView = operation<GridView>('view/duplicate')
export const deleteGridView = operation('view/delete')
export const reorderGridViews = operation('view/reorder')
export const saveGridViewConfig = operation('view/config')

/** A page of what happened to one row, newest first. */
export interface RowTimeline {
  hasNext: boolean
  pageCursor?: string
  size: number
  total: number | null
  content: readonly RowTimelineEntry[]
}

export interface RowTimelineEntry {
  opId: string
  opType: string
  actorId: string
  ts: number
  rev: number
  rowId: string
  tableId: string
  changes: Readonly<Record<string, { name: string; uidt: string; oldValue: unknown; newValue: unknown }>>
}

/** The request as the server reads it: with its own id of the table. */
export function outboundRequest(request: GridRequest, wireTableId: string): GridRequest {
  const body = request.kind === 'view/config' ? partialViewWrite(request.body) : request.body
  const table = { ...('tableId' in body && { tableId: wireTableId }), __databaseTableId: wireTableId }
  return { ...request, body: { ...body, ...table } } as GridRequest
}

export interface FlushApi {
  send(request: GridRequest): Promise<ServerAnswer & { rolledBack?: boolean }>
}

const WRITES: { readonly [Kind in GridRequest['kind']]?: ReturnType<typeof operation> } = {
  'row/create': createGridRow,
  'row/update-cells': updateGridRowCells,
  'row/delete': deleteGridRows,
  'row/reorder': reorderGridRow,
  'field/create': createGridField,
  'field/update': updateGridField,
  'field/delete': deleteGridField,
  'field/convert': convertGridField,
  'field/restore': restoreGridField,
  'view/config': saveGridViewConfig,
}

/** Whether this build can send a write; one of a newer build may wait in the journal, too. */
export const canSend = (request: GridRequest) => WRITES[request.kind] !== undefined

/** Sends journaled writes. */
export function createGridFlushApi(wireTableId: () => string, request?: RequestFunction): FlushApi {
  return {
    async send(write) {
      const sendTo = WRITES[write.kind]
      if (!sendTo) throw new NotSentError(`Nothing sends ${write.kind}`)
      const outbound = outboundRequest(write, wireTableId())
      const { code, data, msg, extend } = await sendTo(outbound.body, request)
      const rolledBack = (extend as { rolledBack?: unknown } | null | undefined)?.rolledBack === true
      const isNewField = write.kind === 'field/create' && code === 0 && data
      // The local table id: the field joins the table as this device knows it.
      return { code, msg, data: isNewField ? { ...data, tableId: write.body.tableId } : data, rolledBack }
    },
  }
}

export interface ViewManagementApi {
  send(command: ViewCommand, tableId: string): Promise<ServerAnswer>
}

/** Sends the commands that manage a table's views. */
export function createViewManagementApi(request?: RequestFunction): ViewManagementApi {
  return {
    send({ kind, opId, clientId, viewId, viewIds, name }, tableId) {
      const identity = { opId, clientId, __databaseTableId: tableId }
      switch (kind) {
        case 'create':
          return createGridView({ ...identity, tableId, name, type: 'GRID' }, request)
        case 'rename':
          return updateGridView({ ...identity, viewId, name }, request)
        case 'duplicate':
          return duplicateGridView({ ...identity, viewId, name }, request)
        case 'delete':
          return deleteGridView({ ...identity, viewId }, request)
        case 'reorder':
          return reorderGridViews({ ...identity, tableId, viewIds }, request)
      }
    },
  }
}

export interface GridSchema {
  name?: string
  fields: readonly GridField[]
  views: readonly GridView[]
  defaultViewId?: string
}

export type GridSyncApi = ReturnType<typeof createGridSyncApi>

/** Reads what the server has. Whatever goes wrong gives null: the caller decides what to do without. */
export function createGridSyncApi(wireTableId?: () => string | undefined, request?: RequestFunction) {
  const idOf = (tableId: string) => wireTableId?.() ?? tableId

  async function read<Data>(asked: Promise<ApiEnvelope<Data | null>>): Promise<Data | null> {
    try {
      const { code, data } = await asked
      return code === 0 ? data : null
    } catch {
      return null
    }
  }

  return {
    async snapshot(tableId: string) {
      const answer = await read(getGridSyncSnapshot(idOf(tableId), request))
      if (!answer) return null
      const {
        rows = [],
        fields = [],
        views = [],
        syncCursor = null,
        truncated,
      } = answer as Partial<SnapshotAnswer>
      return {
        rows: recordsIn(rows).map(readRow),
        fields: recordsIn(fields),
        views: recordsIn(views),
        syncCursor,
        truncated: truncated !== false,
        total: answer.total ?? rows.length,
      }
    },

    async changes(page: { tableId: string; sinceCursor: string; pageSize: number }) {
      const body = { ...page, tableId: idOf(page.tableId) }
      const answer: Partial<ChangesAnswer> | null = await read(getGridSyncChanges(body, request))
      return (
        answer && {
          ops: answer.ops ?? [],
          nextCursor: answer.nextCursor ?? null,
          hasMore: answer.hasMore ?? false,
          resync: answer.resync ?? false,
        }
      )
    },

    async schema(tableId: string): Promise<GridSchema | null> {
      const answer = await read(getGridTable(idOf(tableId), request))
      return (
        answer && {
          name: answer.table?.name,
          fields: recordsIn(answer.fields ?? []),
          views: recordsIn(answer.views ?? []),
          defaultViewId: answer.table?.defaultViewId,
        }
      )
    },

    async viewConfig(viewId: string): Promise<SharedViewConfig | null> {
      const answer = await read(getGridView(viewId, request))
      return answer?.view?.viewId === viewId ? viewConfigFromServer(answer) : null
    },

    async viewColumns(viewId: string): Promise<{ fieldId: string; order: number }[] | null> {
      const answer = await read(getGridView(viewId, request))
      if (!answer) return null
      const columns: readonly unknown[] = Array.isArray(answer.columns) ? answer.columns : []
      return columns.flatMap((column, place) => {
        const { fieldId, order } = (column ?? {}) as { fieldId?: unknown; order?: unknown }
        return typeof fieldId === 'string'
          ? { fieldId, order: typeof order === 'number' ? order : place }
          : []
      })
    },
  }
}

/** One null among them would keep the whole table from being shown. */
const recordsIn = <Item>(list: readonly Item[]): Item[] => list.filter(item => isRecord(item))

function readRow({ rowId, rev, sortKey, data }: GridRow): GridRow {
  return { rowId, rev, ...(sortKey !== undefined && { sortKey }), data: data ?? {} }
}
