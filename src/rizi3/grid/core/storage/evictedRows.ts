import type { GridTableMeta } from '../model/table.ts'

/** Why a table's rows have to be read anew after a full device needed their room. */
const ROWS_EVICTED = 'quota-eviction'

/** What is stored of a table once its rows had to go. */
export function withoutRows(meta: GridTableMeta): GridTableMeta {
  return {
    ...meta,
    ...(meta.watermark !== null && { formerWatermark: meta.watermark }),
    watermark: null,
    needsCalibration: true,
    calibrationReason: ROWS_EVICTED,
    updatedAt: Date.now(),
  }
}

export const areRowsEvicted = (meta: Partial<GridTableMeta> | undefined) =>
  meta?.calibrationReason === ROWS_EVICTED
