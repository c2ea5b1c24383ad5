import { getOrAdd } from '../../../../common/getOrAdd.ts'
import { type StoreName, TableRecords } from './tableRecords.ts'
import type { TableStorage } from './tableStorage.ts'

/** Keeps records in the page's memory, for as long as the page lives. */
export function createMemoryStorage(): TableStorage {
  const tables = new Map<string, TableRecords>()

  function recordsOf(tableId: string, stores: readonly StoreName[]): TableRecords {
    const records = getOrAdd(tables, tableId, () => new TableRecords())
    for (const store of stores) if (!records.isLoaded(store)) records.load(store, new Map())
    return records
  }

  return {
    durable: false,
    async run(tableId, stores, work, options) {
      const records = recordsOf(tableId, stores)
      const result = records.attempt(work)
      if (options?.takeOpsFrom !== undefined) {
        const source = recordsOf(options.takeOpsFrom, ['ops'])
        for (const opId of records.changed().get('ops')?.keys() ?? []) source.refresh('ops', opId, undefined)
      }
      records.committed()
      return result
    },
    sharesRows: () => true,
    takeRowChanges: tableId => recordsOf(tableId, ['rows']).takeRowChanges(),
    onOtherTabs: () => () => {},
  }
}
