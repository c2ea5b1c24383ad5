import type { StorePatch } from '../model/patch.ts'
import type { GridRecord, GridRow } from '../model/row.ts'
import { compareRows } from '../model/sortKeys.ts'
import type { TableUpdate } from '../rows/rowCoordinator.ts'

/** Beyond this many changed rows it is cheaper to hand the store all of them. */
const FEW = 200

/** What brings a store up to the durable rows. Where little changed, only that. */
export function patchesFor(update: TableUpdate): StorePatch[] {
  const { changes, rows, meta } = update
  const patches: StorePatch[] = [
    { kind: 'setMeta', viewId: meta.defaultViewId },
    { kind: 'setFields', fields: meta.fields },
  ]
  if (!changes || changes.size > FEW) {
    const live = [...rows.values()].filter(row => !row.deleted).sort(compareRows)
    const records = live.map(recordOf)
    return [...patches, { kind: 'setRecords', records, truncated: false }]
  }
  const removed: string[] = []
  const records: GridRecord[] = []
  for (const [rowId, row] of changes) {
    if (row && !row.deleted) records.push(recordOf(row))
    else removed.push(rowId)
  }
  if (removed.length) patches.push({ kind: 'removeRows', rowIds: removed })
  if (records.length) patches.push({ kind: 'placeRows', records })
  return patches
}

/** A row in the flat form that stores hold. */
function recordOf({ data, deleted: _, ...row }: GridRow): GridRecord {
  return { ...data, ...row }
}
