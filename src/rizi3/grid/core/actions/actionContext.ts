import type { GridErrorReport } from '../runtime.ts'
import type { GridStore } from '../store/gridStore.ts'
import type { StepRecorder } from './historyRecorder.ts'
import type { WritePath } from './writePath.ts'

/** What the actions of one table share. */
export interface ActionContext {
  store: GridStore
  tableId: string
  clientId: string
  newOpId(): string
  path: WritePath
  recorder: Pick<StepRecorder, 'record'>
  /** Resolves with the server's id of a new row or field; with null for other writes, and when a write is refused. */
  awaitSettled(opId: string): Promise<string | null>
  onError?(report: GridErrorReport): void
  onLimitExceeded?(exceeded: { kind: 'rows' | 'fields'; limit: number; current: number }): void
  onUnknownField?(fieldId: string): void
  /** False while the table here may lack what others write. */
  isConnected?(): boolean
  onTrace?(event: string, fields?: Readonly<Record<string, unknown>>): void
}
