import type { GridTableMeta } from '../model/table.ts'
import type { GridPersistence } from './persistence.ts'

/** Gives the room of a table's cached rows to its queue. The server has the rows; the next full snapshot brings them back. */
export function evictRows(persistence: GridPersistence, tableId: string, now: number): Promise<void> {
  return persistence.tableTransaction(tableId, ({ rows, meta }) => ({
    rows: new Map([...rows.keys()].map(rowId => [rowId, null])),
    meta: {
      ...(meta ?? emptyMeta(tableId)),
      watermark: null,
      needsCalibration: true,
      calibrationReason: 'quota-eviction',
      updatedAt: now,
    },
    result: undefined,
  }))
}

export function emptyMeta(tableId: string): GridTableMeta {
  return { tableId, watermark: null, views: [], offlineCapable: true, fields: [], updatedAt: 0 }
}
