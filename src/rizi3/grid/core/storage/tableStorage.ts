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
}

export interface CommitOptions {
  /** The commit survives a loss of power, too. */
  strict?: boolean
  /** Another table, whose queue entries the work may take over. */
  takeOpsFrom?: string
}
