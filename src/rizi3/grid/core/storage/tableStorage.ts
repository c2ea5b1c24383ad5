import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { StoreName, TableRecords } from './tableRecords.ts'

/** Where the records of tables live. */
export interface TableStorage {
  readonly durable: boolean
  /**
   * Runs work on a table's records as one step: all of its changes last or none. Resolves once they are committed.
   * Works of one table that wait at the same time share a commit. When that fails each runs again on its own, so a work
   * changes nothing but the records.
   */
  run<Result>(
    tableId: string,
    stores: readonly StoreName[],
    work: (records: TableRecords) => Result,
    options?: CommitOptions,
  ): Promise<Result>
  /** False when the device has no room for the table's rows and meta, so that every page has its own. */
  sharesRows(tableId: string): boolean
  /** The rows that changed since the last call, by whomever; null when any of them may have. */
  takeRowChanges(tableId: string): ReadonlyMap<string, GridRow | undefined> | null
  /** Calls the listener whenever another tab has changed the table, until the returned function is called. */
  onOtherTabs(tableId: string, listener: () => void): () => void
}

export interface CommitOptions {
  /** The commit survives a loss of power, too. */
  strict?: boolean
  /**
   * The work only reads, and whoever acts on it checks again: what this page knows will do, although another tab may have
   * changed it.
   */
  mayBeStale?: boolean
  /** Another table, whose queue entries the work may take over. */
  takeOpsFrom?: string
  /**
   * Gives the room of the table's rows and meta to the rest. They live on in the memory of open pages; in their place stays
   * the meta that the function gives.
   */
  giveUpRows?: (meta: GridTableMeta | undefined) => GridTableMeta
}
