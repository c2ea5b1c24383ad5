import type { GridTableMeta } from '../model/table.ts'
import { withoutRows } from './evictedRows.ts'
import type { GridPersistence } from './persistence.ts'
import { GridQuotaExceededError } from './quotaError.ts'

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
    const giveUpRows = (meta = emptyMeta(tableId)) => withoutRows(meta)
    await persistence.tableTransaction(tableId, () => ({ result: null }), { giveUpRows })
    return step()
  }
}

export function emptyMeta(tableId: string): GridTableMeta {
  return { tableId, watermark: null, views: [], offlineCapable: true, fields: [], updatedAt: 0 }
}
