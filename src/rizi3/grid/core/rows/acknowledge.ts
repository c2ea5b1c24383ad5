import type { RowReceipt } from '../model/answer.ts'
import type { GridRequest } from '../model/request.ts'
import type { Cells, GridRow } from '../model/row.ts'
import { RowCoordinatorError } from './rowCoordinatorError.ts'

type Rows = ReadonlyMap<string, GridRow>

/**
 * The rows that the server's answer to a write changes. Where the rows hold the write already, nothing changes; where they
 * miss something that happened before it, the answer is refused.
 */
export function acknowledgedRows(
  cached: Rows,
  { kind, body }: GridRequest,
  data: unknown,
): Map<string, GridRow> {
  const receipts = (Array.isArray(data) ? data : data ? [data] : []) as Partial<RowReceipt>[]
  const receiptOf = (rowId: string) => receipts.find(receipt => receipt.rowId === rowId)
  const changed = new Map<string, GridRow>()
  const apply = (rowId: string, change: Change) => {
    const row = rowAfter(cached.get(rowId), rowId, change)
    if (row) changed.set(rowId, row)
  }
  switch (kind) {
    case 'row/update-cells':
      for (const { rowId, values } of body.changes) {
        const receipt = receiptOf(rowId)
        // A row that the answer leaves out was gone already.
        if (receipt) apply(rowId, { receipt, values })
      }
      break
    case 'row/create':
      apply(receipts[0]?.rowId ?? body.rowId, { receipt: receipts[0] ?? {}, values: body.data, isNew: true })
      break
    case 'row/delete':
      for (const rowId of body.rowIds) {
        const row = cached.get(rowId)
        const receipt = receiptOf(rowId)
        // A row that neither of us knows was never there.
        if (!row && !receipt) continue
        const rev = (row?.rev ?? 0) + (row?.deleted ? 0 : 1)
        apply(rowId, { receipt: { rev, ...receipt }, values: {}, isDeleted: true })
      }
      break
    case 'row/reorder': {
      const receipt = { sortKey: body.sortKey, ...receipts[0] }
      // A row that stood there already keeps its revision, so the answered one may be that of another change.
      if (cached.get(body.rowId)?.sortKey !== receipt.sortKey) apply(body.rowId, { receipt, values: {} })
      break
    }
    default:
      throw new Error('Only row acknowledgements belong to the row coordinator')
  }
  return changed
}

interface Change {
  receipt: Partial<RowReceipt>
  values: Cells
  isNew?: boolean
  isDeleted?: boolean
}

function rowAfter(
  before: GridRow | undefined,
  rowId: string,
  { receipt, values, isNew, isDeleted }: Change,
): GridRow | undefined {
  const rev = receipt.rev ?? before?.rev ?? 0
  if (before && receipt.rev !== undefined && rev <= before.rev) return undefined
  if (!isNew && !isDeleted) {
    if (!before) throw new RowCoordinatorError('update-unknown-row')
    if (before.deleted) throw new RowCoordinatorError('update-deleted-row')
    if (rev > before.rev + 1) throw new RowCoordinatorError('revision-gap')
  }
  const { deleted: _deleted, ...others } = before ?? { data: {} }
  const data = isNew ? values : { ...others.data, ...values }
  const sortKey = receipt.sortKey ?? before?.sortKey
  return {
    ...others,
    rowId,
    rev,
    data,
    ...(sortKey !== undefined && { sortKey }),
    ...(isDeleted && { deleted: true }),
  }
}
