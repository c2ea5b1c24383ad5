import type { ConnectRealtime } from '../realtime/realtimeLink.ts'
import type { ExternalOp } from './externalMerge.ts'
import type { GridSession } from './gridSession.ts'
import type { GridSessionOptions, QueueReport, RecoverySource } from './sessionOptions.ts'

/** A page's part in the competition for the writes of one table. */
export interface AttachedSource extends RecoverySource {
  attach(session: GridSession): void
  dispose(): void
}

declare module '../runtime.ts' {
  interface GridRuntime extends Pick<GridSessionOptions, 'onFieldRemoved' | 'onLimitExceeded'> {
    createRealtime?: ConnectRealtime
    /** A mounted table takes a new session when it changes. */
    readonly recoverySessionKey?: string
    createRecoverySource?(tableId: string): AttachedSource | null | undefined
    /** The writes that the host's own queue holds for a table. */
    readExternalQueue?(tableId: string, wireTableId: string | undefined): readonly ExternalOp[] | undefined
    /** True while the host has stopped the table's writes. */
    isTableSuspended?(tableId: string): boolean
    onCellsCommitted?(tableId: string): void
    onQueueChange?(queue: QueueReport & { tableId: string; wireTableId: string | undefined }): void
  }
}
