import { normalizeOp, type RealtimeOp, SORT_KEY_CHANGE } from '../model/realtimeOp.ts'
import type { GridRow } from '../model/row.ts'
import { RowCoordinatorError } from './rowCoordinatorError.ts'

export const isRowEvent = ({ type }: RealtimeOp) =>
  type === 'ROW_CREATE' || type === 'ROW_UPDATE' || type === 'ROW_DELETE' || type === 'RESTORE'

interface Applied {
  /** Only the rows that changed. */
  rows: Map<string, GridRow>
  hasCellUpdates: boolean
}

/**
 * Rows after events, which have to come without a gap: each change of a row raises its revision by one. Events that the
 * rows hold already are skipped. `fromLog` says that the events are a stretch of the server's log that joins the cached
 * state; live ones may be older than it.
 */
export function applyRowEvents(
  cached: ReadonlyMap<string, GridRow>,
  events: readonly unknown[],
  { fromLog }: { fromLog: boolean },
): Applied {
  const rows = new Map<string, GridRow>()
  let hasCellUpdates = false
  for (const event of events) {
    const op = normalizeOp(event)
    if (!op || !isRowEvent(op)) continue
    const before = rows.get(op.rowId) ?? cached.get(op.rowId)
    const after = rowAfter(before, op, fromLog)
    if (after === before || !after) continue
    rows.set(op.rowId, after)
    if (op.type === 'ROW_UPDATE' && cellsIn(op).length) hasCellUpdates = true
  }
  return { rows, hasCellUpdates }
}

function rowAfter(before: GridRow | undefined, op: RealtimeOp, fromLog: boolean): GridRow | undefined {
  const { type, rowId, rev, changes = {} } = op
  if (!rowId || !Number.isSafeInteger(rev) || rev < 1) throw new RowCoordinatorError('invalid-row-event')
  const sortKey = sortKeyIn(op)
  if (before && before.rev >= rev) {
    const contradicts = before.rev === rev && sortKey !== undefined && (before.sortKey ?? sortKey) !== sortKey
    if (contradicts && !before.deleted) throw new RowCoordinatorError('conflicting-sort-key')
    return before
  }
  const isBorn = type === 'ROW_CREATE' || type === 'RESTORE'
  if (!isBorn && before && !before.deleted && rev > before.rev + 1)
    throw new RowCoordinatorError('revision-gap')
  if (type === 'ROW_DELETE') return { ...before, rowId, rev, data: before?.data ?? {}, deleted: true }
  if (type === 'ROW_UPDATE') {
    if (!before || before.deleted) {
      // In the log the row would have come to life first, so it is gone by now.
      if (fromLog) return before
      throw new RowCoordinatorError(before ? 'update-deleted-row' : 'update-unknown-row')
    }
    if (!Object.keys(changes).length) throw new RowCoordinatorError('ambiguous-empty-update')
  }
  const { [SORT_KEY_CHANGE]: _place, ...cells } = changes
  const { sortKey: oldSortKey, deleted: _deleted, ...others } = before ?? { data: {} }
  const kept = isBorn ? sortKey : (sortKey ?? oldSortKey)
  const { actorId, ts } = op
  return {
    ...others,
    ...(actorId && { updateBy: actorId, ...(isBorn && { createBy: actorId }) }),
    ...(ts !== undefined && { updateTime: ts, ...(isBorn && { createTime: ts }) }),
    rowId,
    rev,
    data: isBorn ? cells : { ...others.data, ...cells },
    ...(kept !== undefined && { sortKey: kept }),
  }
}

function sortKeyIn({ changes, sortKey }: RealtimeOp): string | undefined {
  const key = changes?.[SORT_KEY_CHANGE]
  if (key === undefined) return undefined
  if (typeof key !== 'string' || !key) throw new RowCoordinatorError('invalid-sort-key')
  if (sortKey !== undefined && sortKey !== key) throw new RowCoordinatorError('conflicting-sort-key')
  return key
}

const cellsIn = ({ changes = {} }: RealtimeOp) => Object.keys(changes).filter(key => key !== SORT_KEY_CHANGE)
