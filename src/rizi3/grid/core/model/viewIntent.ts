import type { ColumnChange, Filter, GridView, ViewColumn, ViewGroup, ViewQuery, ViewSort } from './view.ts'

/** Names a view: by the server's id, or by the id of a view made here that the server hasn't confirmed yet. */
export type ViewTarget = { viewId: string; draftId?: undefined } | { draftId: string; viewId?: undefined }

/** One thing that a person asks to do to a table's views. */
export type ViewIntent =
  | { kind: 'create'; name: string }
  | { kind: 'duplicate'; source: ViewTarget; name: string }
  | { kind: 'rename'; target: ViewTarget; name: string }
  | { kind: 'delete'; target: ViewTarget }
  | { kind: 'saveConfig'; target: ViewTarget; changes: ViewConfigChanges }
  /** Names every visible view in its new order. */
  | { kind: 'reorder'; targets: readonly ViewTarget[] }

/** A change of a view's configuration: what is present replaces what was there. */
export interface ViewConfigChanges {
  query?: {
    filter?: Filter | null
    sorts?: readonly ViewSort[]
    groups?: readonly ViewGroup[]
  }
  columns?: readonly ColumnChange[]
  /** The whole new order, as field ids. */
  columnOrder?: readonly string[]
}

/** An admitted intent on its way to the server. */
export interface ViewOperation {
  operationId: string
  /** The `opId` of its journal entry and of its request. */
  writeId: string
  /** Equal for equal intents. */
  intentKey: string
  intent: ViewIntent
  /** The view that it works on, as its draft entry names it. */
  target: ViewTarget
  /** Its place among all journal entries of the table. */
  sequence: number
  acceptedVersion: number
  createdAt: number
  /** Operations that the server must have confirmed before this one is sent. */
  dependencies: readonly string[]
  state: 'pending' | 'failed' | 'confirmed' | 'cancelled'
  /** A send was started, here or by the native app. */
  dispatched: boolean
  delivery?: 'handedOff'
  attempts: number
  /** For a view made offline: the server's views known then. */
  offlineCreateBaseline?: readonly string[]
  error?: ViewOperationError
  result?: ViewOperationResult
}

export interface ViewOperationError {
  code: string
  retryable: boolean
  nextRetryAt?: number
}

/** The server's answer to a management command. */
export interface ViewOperationResult {
  view: GridView | null
}

/** What a journal entry carries of a view operation beyond its own members. */
export interface ViewOperationRecord {
  operationId: string
  intentKey: string
  intent: ViewIntent
  target: ViewTarget
  dependencies: readonly string[]
  dependencyWriteIds: readonly string[]
  offlineCreateBaseline?: readonly string[]
  acceptedVersion: number
  dispatched: boolean
  error?: { code: string; retryable: boolean }
  result?: ViewOperationResult
}

/** A view as this device changed it: made here, or a server's view with local settings. */
export interface DraftView {
  target: ViewTarget
  name: string
  config: ViewQuery
  columns: readonly ViewColumn[]
  /** For each setting changed here the state version of its last change. It wins over the server's copy. */
  touched: Readonly<Partial<Record<DraftSetting, number>>>
  /** Deleted here. */
  hidden: boolean
  /** The operation that made the draft. */
  createdBy?: string
}

export type DraftSetting = 'name' | 'filter' | 'sorts' | 'groups' | 'columns' | 'columnOrder'

/** A draft that became a view of the server. */
export interface DraftMapping {
  draftId: string
  viewId: string
  operationId: string
}

/** Says which page runs the operations now. */
export interface ViewLease {
  owner: string
  expiresAt: number
}

/** Everything that this device knows of the changes to a table's views. */
export interface ViewWorkState {
  tableId: string
  stateVersion: number
  views: readonly DraftView[]
  mappings: readonly DraftMapping[]
  /** By ascending sequence. */
  operations: readonly ViewOperation[]
  lease?: ViewLease
  /** The view selected last. */
  active?: ViewTarget
}

/** The key of the stored form in the table's command log. */
export const VIEW_WORK_STATE = 'view-work-state'

/** The stored form: live operations stand in the journal, only settled ones here. */
export type StoredViewWork = Omit<ViewWorkState, 'operations'> & { receipts: readonly ViewOperation[] }
