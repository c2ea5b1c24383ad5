/*
 * Translates between the server's state in memory and the single JSON text that outlives a reload.
 * Reading sorts the flat lists into tables by `tableId` and derives what the text lacks: the
 * owners of ids and each table's last sort key. Writing flattens the tables again. The feed isn't
 * stored, so it starts empty after each reading. Whatever is added to one direction needs its
 * counterpart in the other, or a reload loses it.
 */
import type { ApiEnvelope } from '../model/answer.ts'
import type { GridField } from '../model/field.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTable } from '../model/table.ts'
import type { Filter, GridView, ServerFilterRow, ViewColumn, ViewGroup, ViewSort } from '../model/view.ts'
import { decodeServerFilters } from '../query/filterForms.ts'
import { wireGrouping } from '../query/viewWrites.ts'
import {
  emptyServer,
  type HistoryEntry,
  idsOf,
  type ServerState,
  type ServerTable,
  type ServerView,
} from './serverState.ts'

/** How the page's own server lies in the local storage: everything in one text, whatever table it belongs to. */
interface StandaloneStore {
  tables: GridTable[]
  fields: GridField[]
  views: StoredView[]
  rows: (GridRow & { tableId: string })[]
  history: (HistoryEntry & { actorName?: string })[]
  ops: Record<string, ApiEnvelope>
  /** Older versions kept none. */
  deletedFields?: (GridField & { index: number; cells: Record<string, unknown> })[]
}

type StoredView = GridView & {
  columns?: ViewColumn[]
  sorts?: ViewSort[]
  groups?: ViewGroup[]
  /** A filter, or the rows of one as older versions kept them. */
  filters?: Filter | ServerFilterRow[] | null
}

export const STANDALONE_USER = { id: 'mock-user', name: 'Me (mock)' }

/** Reads a stored text; one that can't be read gives an empty server. */
export function readStandaloneStore(text: string | null): ServerState {
  const state = emptyServer()
  try {
    // Nothing stored reads as `{}` and gives an empty server without an error. Each list may be
    // missing too.
    const store = JSON.parse(text ?? '{}') as Partial<StandaloneStore>
    for (const table of store.tables ?? []) {
      state.tables.set(table.tableId, readTable(table, store))
    }
    for (const [tableId, table] of state.tables) {
      // Runs over deleted fields and tombstones as well, since a later restore may name nothing
      // but such an id.
      for (const id of idsOf(table)) state.owners.set(id, tableId)
    }
    for (const [opId, answer] of Object.entries(store.ops ?? {})) {
      // An op that failed is forgotten, so the same op id may be tried again.
      if (answer?.code === 0) state.answers.set(opId, answer.data)
    }
    return state
  } catch {
    // A new state, because `state` may already hold some of the tables when a later one fails.
    return emptyServer()
  }
}

function readTable(table: GridTable, store: Partial<StandaloneStore>): ServerTable {
  const own = <Item extends { tableId: string }>(items: readonly Item[] = []) =>
    items.filter(item => item.tableId === table.tableId)
  const rows = own(store.rows).map(({ tableId: _tableId, ...row }) => row)
  const history = new Map<string, HistoryEntry[]>()
  // Entries keep their stored order, newest first, which is also the order in which the server
  // puts new entries in front.
  for (const { actorName: _actorName, ...entry } of own(store.history)) {
    history.set(entry.rowId, [...(history.get(entry.rowId) ?? []), entry])
  }
  // The last sort key is the greatest among all rows, deleted ones too: `a`, `c`, `b` give `c`.
  // New rows are placed behind it, so they can't land on the key of a tombstone that may come
  // back.
  return {
    table,
    fields: own(store.fields),
    views: own(store.views).map(readView),
    rows: new Map(rows.map(row => [row.rowId, row])),
    history,
    deletedFields: new Map(
      own(store.deletedFields).map(({ index, cells, ...field }) => [field.fieldId, { field, index, cells }]),
    ),
    feed: [],
    lastSortKey: rows.reduce<string | null>(
      (last, { sortKey }) => (sortKey && sortKey > (last ?? '') ? sortKey : last),
      null,
    ),
  }
}

function readView({ columns = [], sorts = [], groups = [], filters, ...view }: StoredView): ServerView {
  const filter = Array.isArray(filters) ? decodeServerFilters(filters) : filters
  return { view, columns, config: { filter, sorts, groups } }
}

export function writeStandaloneStore(state: ServerState): string {
  const tables = [...state.tables.values()]
  // The sort by time is stable, so entries of one row with the same `ts` stay newest first.
  const store: StandaloneStore = {
    tables: tables.map(({ table }) => table),
    fields: tables.flatMap(({ fields }) => fields),
    views: tables.flatMap(({ views }) => views.map(writeView)),
    rows: tables.flatMap(({ table, rows }) =>
      [...rows.values()].map(row => ({ ...row, tableId: table.tableId })),
    ),
    history: tables
      .flatMap(({ history }) => [...history.values()].flat())
      .sort((a, b) => b.ts - a.ts)
      .map(entry => ({ ...entry, actorName: STANDALONE_USER.name })),
    ops: Object.fromEntries([...state.answers].map(([opId, data]) => [opId, { code: 0, msg: 'ok', data }])),
    deletedFields: tables.flatMap(({ deletedFields }) =>
      [...deletedFields.values()].map(({ field, ...rest }) => ({ ...field, ...rest })),
    ),
  }
  return JSON.stringify(store)
}

/**
 * `grouping` follows the spread because it is derived from the first group and must replace the
 * value that the view still carries.
 */
function writeView({ view, columns, config }: ServerView): StoredView {
  return {
    ...view,
    grouping: wireGrouping(config.groups?.[0]),
    columns: [...columns],
    sorts: [...(config.sorts ?? [])],
    groups: [...(config.groups ?? [])],
    filters: config.filter ?? null,
  }
}
