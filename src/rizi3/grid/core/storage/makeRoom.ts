import type { GridTableMeta } from '../model/table.ts'
import type { GridPersistence } from './persistence.ts'
import { GridQuotaExceededError } from './quotaError.ts'

/** Why a table's rows have to be read anew after a full device needed their room. */
const ROWS_EVICTED = 'quota-eviction'

export const areRowsEvicted = (meta: Partial<GridTableMeta> | undefined) =>
  meta?.calibrationReason === ROWS_EVICTED

/**
 * Does a step of the storage, and on a full device once more after the table's cached rows have given up their room: what
 * people typed needs it more. Open pages keep the rows in memory; the next page reads them from the server again.
 */
export async function makeRoom<Result>(
  persistence: GridPersistence,
  tableId: string,
  step: () => Promise<Result>,
): Promise<Result> {
  try {
    return await step()
  } catch (error) {
    if (!(error instanceof GridQuotaExceededError)) throw error
    const giveUpRows = (meta = emptyMeta(tableId)): GridTableMeta => ({
      ...meta,
      ...(meta.watermark !== null && { formerWatermark: meta.watermark }),
      watermark: null,
      needsCalibration: true,
      calibrationReason: ROWS_EVICTED,
      updatedAt: Date.now(),
    })
    await persistence.tableTransaction(tableId, () => ({ result: null }), { giveUpRows })
    return step()
  }
}

export function emptyMeta(tableId: string): GridTableMeta {
  return { tableId, watermark: null, views: [], offlineCapable: true, fields: [], updatedAt: 0 }
}
