/*
 * Loads a full snapshot of a table and reshapes it into the baseline that a reconcile applies,
 * with the sync cursor as its watermark. It also judges by size and completeness whether the table
 * can be edited offline.
 */
import type { GridSyncApi } from '../flush/gridApi.ts'
import { OFFLINE_COL_LIMIT, OFFLINE_ROW_LIMIT } from '../model/contract.ts'
import type { Baseline } from '../rows/rowCoordinator.ts'

interface OfflineLimits {
  rowLimit: number
  colLimit: number
}

/** Whether a table is small enough, and whole, so that it can be edited without the server. */
export function isOfflineCapable(
  { rowCount, colCount, truncated }: { rowCount: number; colCount: number; truncated: boolean },
  { rowLimit, colLimit }: OfflineLimits,
): boolean {
  // Both limits are inclusive: with a `rowLimit` of 100, 100 rows pass and 101 don't. A truncated
  // table fails at any size.
  return !truncated && rowCount <= rowLimit && colCount <= colLimit
}

/** Reads whole tables from the server. */
export function createSnapshotBaseline(
  syncApi: Pick<GridSyncApi, 'snapshot'>,
  { rowLimit = OFFLINE_ROW_LIMIT, colLimit = OFFLINE_COL_LIMIT }: Partial<OfflineLimits> = {},
) {
  return {
    kind: 'snapshot' as const,
    async load(tableId: string): Promise<(Baseline & { total: number }) | null> {
      const snapshot = await syncApi.snapshot(tableId)
      if (!snapshot) return null
      const { rows, fields, views, syncCursor, truncated, total } = snapshot
      // Counts the rows that were delivered, not `total`.
      const counts = { rowCount: rows.length, colCount: fields.length, truncated }
      const offlineCapable = isOfflineCapable(counts, { rowLimit, colLimit })
      return { rows, fields, views, watermark: syncCursor, truncated, total, offlineCapable }
    },
  }
}
