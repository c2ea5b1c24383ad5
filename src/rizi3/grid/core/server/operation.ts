import { isRecord } from '../../../../common/isRecord.ts'
import { CODE, type GridOperation } from '../model/contract.ts'
import type { GridField } from '../model/field.ts'
import type { CellValue } from '../model/row.ts'
import type { LogEntry, LoggedEvent, ServerState, ServerTable } from './serverState.ts'

/** Who asks, as the server found out by itself. */
export interface Actor {
  userId: string
  rightTo(tableId: string): 'edit' | 'read' | 'none'
}

/** How a server behaves where the real ones may differ, so that pages are tried against each way. */
export interface ServerManners {
  /** New rows and fields get ids of the server, not those that the page gave them. */
  mintsIds: boolean
  /** A repeated write is answered with success and nothing else, unless it is about views. */
  bareReplays: boolean
  /** Events and answers say nothing that the protocol lets a server leave out. */
  isTerse: boolean
  /** The page's own server: nobody else changes its tables, so it tells of no changes. */
  isStandalone: boolean
  /** New tables begin with these fields and rows. */
  seed?: TableSeed
}

export interface TableSeed {
  /** A formula refers to the others by their places, as `{@0}`. */
  fields: readonly Omit<GridField, 'fieldId' | 'tableId'>[]
  /** Their cells in the order of the fields. */
  rows: readonly (readonly CellValue[])[]
}

/** What an operation may use to work out its answer. It changes nothing itself. */
export interface Call<Table = ServerTable> {
  state: ServerState
  table: Table
  /** As it came from outside. */
  body: Readonly<Record<string, unknown>>
  actor: Actor
  now: number
  newId(prefix: IdPrefix): string
  manners: ServerManners
}

export type IdPrefix = 'tbl' | 'fld' | 'vw' | 'row' | 'opt' | 'op'

export type Outcome = Success | Refusal

export interface Success {
  data: unknown
  events?: readonly EventDraft[]
  created?: LogEntry['created']
}

/** An event without what is the same for all events of a write. */
export type EventDraft = Omit<LoggedEvent, 'tableId' | 'actorId' | 'clientId' | 'ts' | 'opId'>

export interface Refusal {
  code: number
  msg: string
}

/** One operation of the server. */
export interface Operation {
  /** The member of the body that leads to the table. */
  by: 'tableId' | 'fieldId' | 'viewId' | 'rowId'
  /** Needs the right to edit. */
  writes?: boolean
  run(call: Call): Outcome
}

export type Operations = Partial<Record<GridOperation, Operation>>

export function refuse(code: number, msg: string): Refusal {
  return { code, msg }
}

export function notFound(what: string): Refusal {
  return refuse(CODE.notFound, `${what} not found`)
}

export function isRefusal(outcome: Outcome): outcome is Refusal {
  return 'code' in outcome
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {}
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/** One page of a list, from the number in the cursor on. */
export function pageOf<Item>(items: readonly Item[], body: Call['body'], usualSize: number) {
  const size = typeof body.pageSize === 'number' && body.pageSize >= 1 ? Math.floor(body.pageSize) : usualSize
  const start = Math.max(Math.floor(Number(body.pageCursor ?? 0)) || 0, 0)
  const next = start + size
  return { start, next, size, hasNext: next < items.length, content: items.slice(start, next) }
}
