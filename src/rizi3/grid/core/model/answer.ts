import type { GridField } from './field.ts'
import type { GridRow } from './row.ts'
import type { GridTable } from './table.ts'
import type { GridView } from './view.ts'

/** Every answer of the server. `code` 0 means success. */
export interface ApiEnvelope<Data = unknown> {
  code: number
  msg: string
  debugMsg?: string | null
  data: Data
  extend?: unknown
}

/** The answer to "table/get". */
export interface TableAnswer {
  table: GridTable
  fields: readonly GridField[]
  views: readonly GridView[]
}

/** The answer to "sync/snapshot": the whole table at one place of the server's log. */
export interface SnapshotAnswer {
  rows: readonly GridRow[]
  fields: readonly GridField[]
  views: readonly GridView[]
  /** Changes after the snapshot are read from here. */
  syncCursor: string
  truncated: boolean
  total: number
}

/** The answer to "sync/changes": what happened after a cursor. */
export interface ChangesAnswer {
  /** Events in the order of the server's log, in the form that the realtime socket sends. */
  ops: readonly unknown[]
  nextCursor: string
  hasMore: boolean
  /** The cursor is unknown: only a snapshot helps. */
  resync: boolean
}

/** What a row write answers for each row that it changed. */
export interface RowReceipt {
  rowId: string
  rev: number
  sortKey?: string
}
