import type { FieldActionOptions } from '../actions/fieldActions.ts'
import type { FlushApi, GridSyncApi, ViewManagementApi } from '../flush/gridApi.ts'
import type { WrittenCell } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { Baseline } from '../rows/rowCoordinator.ts'
import type { GridErrorReport } from '../runtime.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { TextOf } from '../store/shownRows.ts'
import type { ExternalOp } from './externalMerge.ts'
import type { RealtimeOptions } from './liveConnection.ts'
import type { WireOp } from './wireOp.ts'

/** What a session needs from the page around it. */
export interface GridSessionOptions extends FieldActionOptions {
  tableId: string
  clientId: string
  persistence: GridPersistence
  syncApi: GridSyncApi
  baseline: { load(tableId: string): Promise<Baseline | null> }
  flushApi: FlushApi
  viewManagementApi?: ViewManagementApi
  /** The server's id of the table; nothing while the server doesn't know it. Absent where `tableId` is that id. */
  wireTableId?(): string | undefined
  /** The account that the cache belongs to. */
  consistencyScope(): string
  /** False once another account is signed in. */
  isAuthorized?(): boolean
  isOnline?(): boolean
  /** True while the host has stopped the table's writes. */
  isSuspended?(): boolean
  newOpId?(): string
  now?(): number
  textOf?: TextOf
  onError?(report: GridErrorReport): void
  /** Told of failures behind the scenes. */
  onDraftError?(error: unknown): void
  onTrace?(event: string, fields?: Readonly<Record<string, unknown>>): void
  /** Somebody removed a column, and perhaps unsent edits with it. */
  onFieldRemoved?(removed: { fieldId: string; name: string } & LostColumn): void
  onLimitExceeded?(exceeded: { kind: 'rows' | 'fields'; limit: number; current: number }): void
  onUnknownField?(fieldId: string): void
  /** Cell values reached the server, from here or from somebody else. */
  onCellsCommitted?(): void
  onQueueChange?(queue: QueueReport): void
  /** The writes that the host's own queue holds for the table. */
  readExternalQueue?(): readonly ExternalOp[] | undefined
  /** Where pages and host compete for the table's writes. */
  recoverySource?: RecoverySource
  realtime?: RealtimeOptions
  onDispose?(): void
}

/** Who brings the writes of a table to the server when several pages or the host itself could. */
export interface RecoverySource {
  /** True while this page does. */
  owns(): boolean
  /** True once this page can't do so again. */
  retired?(): boolean
  /** Resolves once it is known who does. */
  waitUntilReady(): Promise<void>
}

/** What goes with a column. */
export interface LostColumn {
  /** How many unsent writes had a value for it. */
  droppedWrites: number
  cells: readonly WrittenCell[]
}

/** What waits in the table's queue, for the host. */
export interface QueueReport {
  clientId: string
  /** Writes that the server doesn't have yet; refused ones don't count. */
  pending: number
  ops: readonly WireOp[]
}

export const isUnsent = ({ status }: Pick<JournalEntry, 'status'>) => status !== 'blocked'
