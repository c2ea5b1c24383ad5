import type { GridField } from '../model/field.ts'
import { SORT_KEY_CHANGE } from '../model/realtimeOp.ts'
import type { Cells, CellValue, GridRow } from '../model/row.ts'
import type { GridTable } from '../model/table.ts'
import type { GridView, SharedViewConfig } from '../model/view.ts'

/** Everything that a grid server knows. It changes only by `applyEntry`. */
export interface ServerState {
  readonly tables: Map<string, ServerTable>
  /** The table of each field, view and row: what a request says about that isn't trusted. */
  readonly owners: Map<string, string>
  /** The data that successful writes were answered with, by `opId`. */
  readonly answers: Map<string, unknown>
}

export interface ServerTable {
  table: GridTable
  fields: readonly GridField[]
  /** What a restore brings back. */
  readonly deletedFields: Map<string, { field: GridField; index: number; cells: Cells }>
  views: readonly ServerView[]
  /** Tombstones too: a row that comes back goes on from its old revision. */
  readonly rows: Map<string, GridRow>
  readonly history: Map<string, HistoryEntry[]>
  /** Everything that happened since the table was made, in order. A place in it is a sync cursor. */
  readonly feed: GridEvent[]
  /** No row was ever placed behind this key. */
  lastSortKey: string | null
}

export interface ServerView extends SharedViewConfig {
  readonly view: GridView
}

/** What readers of a table hear of a change, on the socket and in the change pages. */
export interface GridEvent {
  type: string
  tableId: string
  rowId?: string
  rev?: number
  changes?: Cells
  sortKey?: string
  actorId: string
  clientId?: string
  ts: number
  opId: string
}

/** A line of a table's log: one accepted write with its answer and everything that it changed. */
export interface LogEntry {
  tableId: string
  /** The write that made the table. */
  created?: {
    table: GridTable
    fields: readonly GridField[]
    views: readonly ServerView[]
    rows: readonly GridRow[]
  }
  opId?: string
  answer?: unknown
  events: readonly LoggedEvent[]
}

/** An event with what readers needn't hear. */
export type LoggedEvent = GridEvent & { change?: SchemaChange; isRevert?: boolean }

/** What an event that is about no row does to its table. */
export type SchemaChange =
  | { kind: 'putField'; field: GridField; index?: number }
  | { kind: 'deleteField'; fieldId: string }
  | { kind: 'restoreField'; fieldId: string }
  | { kind: 'convertField'; field: GridField; cells: Cells }
  | { kind: 'views'; views: readonly ServerView[] }
  | { kind: 'table'; table: GridTable }

/** One change of a row, as its history shows it. */
export interface HistoryEntry {
  opId: string
  opType: 'ROW_CREATE' | 'ROW_UPDATE' | 'ROW_DELETE' | 'ROW_REVERT'
  actorId: string
  ts: number
  rev: number
  rowId: string
  tableId: string
  changes: Readonly<Record<string, { name: string; uidt: string; oldValue: CellValue; newValue: CellValue }>>
}

export function emptyServer(): ServerState {
  return { tables: new Map(), owners: new Map(), answers: new Map() }
}

/** The state after all lines of all logs. */
export function replay(log: Iterable<LogEntry>): ServerState {
  const state = emptyServer()
  for (const entry of log) applyEntry(state, entry)
  return state
}

export function liveRows({ rows }: ServerTable): GridRow[] {
  return [...rows.values()].filter(row => !row.deleted)
}

/** Takes a line of a log into the state. The same lines always give the same state. */
export function applyEntry(state: ServerState, entry: LogEntry): void {
  const { tableId, created, opId, answer, events } = entry
  if (created) {
    const table: ServerTable = {
      table: created.table,
      fields: created.fields,
      deletedFields: new Map(),
      views: created.views,
      rows: new Map(),
      history: new Map(),
      feed: [],
      lastSortKey: null,
    }
    state.tables.set(tableId, table)
    for (const row of created.rows) putRow(table, row)
    for (const id of idsOf(table)) state.owners.set(id, tableId)
  }
  const table = state.tables.get(tableId)!
  for (const { change, isRevert, ...event } of events) {
    if (change) applyChange(table, change)
    else applyRowEvent(table, event, isRevert)
    table.feed.push(event)
    for (const id of event.rowId ? [event.rowId] : schemaIds(table)) state.owners.set(id, tableId)
  }
  if (opId) state.answers.set(opId, answer)
}

function applyRowEvent(table: ServerTable, event: GridEvent, isRevert = false): void {
  const { [SORT_KEY_CHANGE]: place, ...cells } = event.changes ?? {}
  const { rowId = '', rev = 0, actorId, ts } = event
  const before = table.rows.get(rowId)
  const isNew = event.type === 'ROW_CREATE' || event.type === 'RESTORE'
  const row: GridRow = {
    createBy: actorId,
    createTime: ts,
    ...(!isNew && before),
    rowId,
    rev,
    sortKey: (place as string | undefined) ?? event.sortKey ?? before?.sortKey,
    data: isNew ? cells : { ...before?.data, ...cells },
    updateBy: actorId,
    updateTime: ts,
    deleted: event.type === 'ROW_DELETE',
  }
  noteHistory(table, event, before, row, isRevert)
  putRow(table, row)
}

function applyChange(table: ServerTable, change: SchemaChange): void {
  switch (change.kind) {
    case 'putField':
      table.fields = putField(table.fields, change.field, change.index)
      break
    case 'deleteField': {
      const index = table.fields.findIndex(field => field.fieldId === change.fieldId)
      table.deletedFields.set(change.fieldId, {
        field: table.fields[index],
        index,
        cells: takeColumn(table, change.fieldId),
      })
      table.fields = table.fields.filter(field => field.fieldId !== change.fieldId)
      break
    }
    case 'restoreField': {
      const { field, index, cells } = table.deletedFields.get(change.fieldId)!
      table.deletedFields.delete(change.fieldId)
      table.fields = putField(table.fields, field, index)
      putColumn(table, change.fieldId, cells)
      break
    }
    case 'convertField':
      table.fields = putField(table.fields, change.field)
      putColumn(table, change.field.fieldId, change.cells)
      break
    case 'views':
      table.views = change.views
      break
    case 'table':
      table.table = change.table
  }
}

function putRow(table: ServerTable, row: GridRow): void {
  table.rows.set(row.rowId, row)
  if (row.sortKey && row.sortKey > (table.lastSortKey ?? '')) table.lastSortKey = row.sortKey
}

/** Replaces a field in its place; a new one goes to `index`, or to the end. */
function putField(fields: readonly GridField[], field: GridField, index = fields.length): GridField[] {
  if (!fields.some(each => each.fieldId === field.fieldId)) {
    return [...fields.slice(0, index), field, ...fields.slice(index)]
  }
  return fields.map(each => (each.fieldId === field.fieldId ? field : each))
}

/** A column's cells change without new revisions of the rows. */
function putColumn(table: ServerTable, fieldId: string, cells: Cells): void {
  for (const [rowId, value] of Object.entries(cells)) {
    const row = table.rows.get(rowId)
    if (row) table.rows.set(rowId, { ...row, data: { ...row.data, [fieldId]: value } })
  }
}

function takeColumn(table: ServerTable, fieldId: string): Cells {
  const cells: [string, CellValue][] = []
  for (const row of table.rows.values()) {
    if (!(fieldId in row.data)) continue
    const { [fieldId]: value, ...data } = row.data
    cells.push([row.rowId, value])
    table.rows.set(row.rowId, { ...row, data })
  }
  return Object.fromEntries(cells)
}

function noteHistory(
  table: ServerTable,
  event: GridEvent,
  before: GridRow | undefined,
  row: GridRow,
  isRevert: boolean,
): void {
  const isNew = event.type === 'ROW_CREATE' || event.type === 'RESTORE'
  const changes = Object.keys(event.changes ?? {}).flatMap(fieldId => {
    const field = table.fields.find(each => each.fieldId === fieldId)
    if (!field) return []
    const { name, uidt } = field
    const oldValue = isNew ? null : (before?.data[fieldId] ?? null)
    return [[fieldId, { name, uidt, oldValue, newValue: row.data[fieldId] ?? null }] as const]
  })
  // A row that was only moved has no history of its own.
  if (event.type === 'ROW_UPDATE' && !changes.length) return
  const type = isNew ? 'ROW_CREATE' : (event.type as HistoryEntry['opType'])
  const entry: HistoryEntry = {
    opId: event.opId,
    opType: isRevert ? 'ROW_REVERT' : type,
    actorId: event.actorId,
    ts: event.ts,
    rev: row.rev,
    rowId: row.rowId,
    tableId: event.tableId,
    changes: Object.fromEntries(changes),
  }
  table.history.set(row.rowId, [entry, ...(table.history.get(row.rowId) ?? [])])
}

/** Everything in a table that a request can name, deleted fields too. */
export function idsOf(table: ServerTable): string[] {
  return [...schemaIds(table), ...table.deletedFields.keys(), ...table.rows.keys()]
}

function schemaIds(table: ServerTable): string[] {
  return [...table.fields.map(field => field.fieldId), ...table.views.map(({ view }) => view.viewId)]
}
