import type { NewWrite } from '../journal/opJournal.ts'
import { ATTACHMENT_MAX_FILES, attachmentOnline, isAttachmentValue } from '../model/attachments.ts'
import { MAX_TOTAL_ROWS } from '../model/contract.ts'
import { generateObjectId } from '../model/ids.ts'
import type { RequestOf } from '../model/request.ts'
import type { Cells, CellValue, GridRecord } from '../model/row.ts'
import { append, between, compareRows } from '../model/sortKeys.ts'
import { findRow } from '../store/rowList.ts'
import type { ActionContext } from './actionContext.ts'
import type { RowImage } from './historyStep.ts'
import { mergeCell } from './mergeCell.ts'
import { isSameValue } from './replayedValue.ts'
import type { OnShown } from './writePath.ts'

interface AddedRow {
  /** Empty when the row was refused. */
  rowId: string
  settled: Promise<string | null>
  refused?: 'rows'
}

interface CellEdit {
  rowId: string
  fieldId: string
  value: CellValue
  seen?: CellValue
}

export type RowActions = ReturnType<typeof createRowActions>

/** What people do to rows. */
export function createRowActions(context: ActionContext) {
  const { store, tableId, clientId, newOpId, path, recorder } = context
  const isAttachment = (fieldId: string) => store.getField(fieldId)?.uidt === 'ATTACHMENT'

  function assertAttachments(values: Cells) {
    for (const [fieldId, value] of Object.entries(values)) {
      if (!isAttachment(fieldId)) continue
      const isTooLong = Array.isArray(value) && value.length > ATTACHMENT_MAX_FILES
      if (!isAttachmentValue(value) || isTooLong) {
        throw new Error('Invalid attachment references or attachment limit exceeded')
      }
    }
  }

  async function writeCells(rowId: string, given: Cells, onShown?: OnShown): Promise<void> {
    const values = storable(given)
    const opId = newOpId()
    const write: NewWrite = {
      opId,
      step: 'row/updateCells',
      patch: { kind: 'setCells', rowId, values },
      request: { kind: 'row/update-cells', body: { tableId, changes: [{ rowId, values }], opId, clientId } },
      baseRev: store.getRecord(rowId)?.rev,
    }
    await path.write(write, {}, onShown)
  }

  async function editCells(label: string, rowId: string, edited: Cells, seen: Cells) {
    const record = recordOf(rowId)
    const values = record ? withOthersChanges(record, edited, seen) : edited
    if (!Object.keys(values).length) return
    const before = Object.fromEntries(
      Object.keys(values).map(fieldId => [fieldId, record?.[fieldId] ?? null]),
    )
    await writeCells(rowId, values, opId =>
      recorder.record({ label, opId, step: { kind: 'cells', rowId, before, after: storable(values) } }),
    )
  }

  /** What is left to write of an edit that began with `seen`. */
  function withOthersChanges(record: GridRecord, edited: Cells, seen: Cells): Cells {
    const values = { ...edited }
    for (const [fieldId, before] of Object.entries(seen)) {
      const field = store.getField(fieldId)
      if (!field || before === undefined || !(fieldId in edited)) continue
      values[fieldId] = mergeCell(field, before, edited[fieldId], record[fieldId])
      if (isSameValue(values[fieldId], record[fieldId])) delete values[fieldId]
    }
    return values
  }

  /** Gives the write's id. */
  async function createRow(
    { rowId, data, sortKey }: RowImage,
    index?: number,
    onShown?: OnShown,
  ): Promise<string> {
    const opId = newOpId()
    const record: GridRecord = { rowId, rev: 0, ...data, ...(sortKey && { sortKey }) }
    await path.write(
      {
        opId,
        step: 'row/create',
        patch: { kind: 'insertRow', record, ...(index !== undefined && { index }) },
        request: { kind: 'row/create', body: { tableId, rowId, data, opId, clientId } },
      },
      { localRowId: rowId },
      onShown,
    )
    return opId
  }

  async function removeRow(rowId: string, onShown?: OnShown): Promise<void> {
    const opId = newOpId()
    const write: NewWrite = {
      opId,
      step: 'row/delete',
      patch: { kind: 'removeRows', rowIds: [rowId] },
      request: { kind: 'row/delete', body: { tableId, rowIds: [rowId], opId, clientId } },
    }
    await path.write(write, {}, onShown)
  }

  async function reorder(
    place: { rowId: string; toIndex: number; sortKey?: string },
    neighbours: Pick<RequestOf<'row/reorder'>['body'], 'beforeRowId' | 'afterRowId'> = {},
    onShown?: OnShown,
  ): Promise<void> {
    const opId = newOpId()
    const { rowId, sortKey } = place
    const key = sortKey === undefined ? {} : { sortKey }
    const write: NewWrite = {
      opId,
      step: 'row/reorder',
      patch: { kind: 'moveRow', ...place },
      request: { kind: 'row/reorder', body: { tableId, rowId, opId, clientId, ...key, ...neighbours } },
    }
    await path.write(write, {}, onShown)
  }

  /** Where a row with this sort key stands among all others. */
  function placeOf(rowId: string, sortKey: string): number {
    const others = store.snapshot().allRecords.filter(record => record.rowId !== rowId)
    const next = others.findIndex(record => compareRows(record, { rowId, sortKey }) > 0)
    return next < 0 ? others.length : next
  }

  function recordOf(rowId: string): GridRecord | undefined {
    const { allRecords } = store.snapshot()
    return allRecords[findRow(allRecords, rowId)]
  }

  /** What a row's record holds in the columns that there are now. */
  function cellsOf(record: Cells): Cells {
    const cells = store.snapshot().fields.map(({ fieldId }) => [fieldId, record[fieldId]])
    return Object.fromEntries(cells.filter(([, value]) => value !== undefined && value !== null))
  }

  return {
    /**
     * Writes a cell. An editor says what it began with in `seen`, null for an empty cell: what others have changed since is
     * kept.
     */
    async updateCell({ rowId, fieldId, value, seen }: CellEdit) {
      if (!store.getField(fieldId)) return context.onUnknownField?.(fieldId)
      assertAttachments({ [fieldId]: value })
      if (isAttachment(fieldId) && !attachmentOnline())
        throw new Error('Attachments cannot be edited offline')
      await editCells('updateCell', rowId, { [fieldId]: value }, { [fieldId]: seen })
    },

    /** Writes several cells of a row, like `updateCell`. Offline, attachment cells are left out. */
    async updateCells(rowId: string, values: Cells, seen: Cells = {}) {
      assertAttachments(values)
      const isWritable = ([fieldId]: [string, unknown]) => attachmentOnline() || !isAttachment(fieldId)
      const writable = Object.entries(values).filter(isWritable)
      if (writable.length) await editCells('updateCells', rowId, Object.fromEntries(writable), seen)
    },

    async addRow(values: Cells = {}, rowId = generateObjectId()): Promise<AddedRow> {
      assertAttachments(values)
      const { allRecords } = store.snapshot()
      if (allRecords.length >= MAX_TOTAL_ROWS) {
        context.onLimitExceeded?.({ kind: 'rows', limit: MAX_TOTAL_ROWS, current: allRecords.length })
        return { rowId: '', settled: Promise.resolve(null), refused: 'rows' }
      }
      const image: RowImage = {
        rowId,
        data: storable(values),
        sortKey: append(lastKey(allRecords)) ?? undefined,
      }
      const step = { kind: 'row' as const, rowId, before: null, after: image }
      const opId = await createRow(image, undefined, opId => recorder.record({ label: 'addRow', opId, step }))
      return { rowId, settled: context.awaitSettled(opId) }
    },

    async deleteRow(rowId: string) {
      const record = store.getRecord(rowId)
      if (!record) {
        context.onTrace?.('row:删除:行不在', { 行: rowId, 表: tableId })
        return
      }
      // A record keeps its cells in columns that others have deleted, and may bring back before the row.
      const before: RowImage = { rowId, data: record, sortKey: record.sortKey }
      const { records, allRecords } = store.snapshot()
      await removeRow(rowId, opId => {
        const counts = {
          队列待发: store.pendingCount(),
          显示行数: records.length,
          全量行数: allRecords.length,
        }
        context.onTrace?.('row:删除:发起', { 行: rowId, 表: tableId, opId, ...counts })
        recorder.record({ label: 'deleteRow', opId, step: { kind: 'row', rowId, before, after: null } })
      })
    },

    /** Moves a row to a place among the rows that are shown. */
    async moveRow({ rowId, toIndex }: { rowId: string; toIndex: number }, shown = store.snapshot().records) {
      const record = shown[findRow(shown, rowId)]
      if (!record) return
      const others = shown.filter(each => each !== record)
      const place = Math.min(Math.max(toIndex, 0), others.length)
      const [before, after] = [others[place - 1], others[place]] as (GridRecord | undefined)[]

      // The rows between the neighbours that a view hides stay behind the moved one.
      const all = store.snapshot().allRecords.filter(each => each.rowId !== rowId)
      const index = before ? findRow(all, before.rowId) + 1 : after ? findRow(all, after.rowId) : 0
      // The server keeps a key only where it fits among all rows, and undo knows the move by its key.
      const [low, high] = [all[index - 1], all[index]] as (GridRecord | undefined)[]
      const isKeyed = [low, high].every(neighbour => !neighbour || neighbour.sortKey)
      const sortKey = (isKeyed && between(low?.sortKey ?? null, high?.sortKey ?? null)) || undefined
      const step = { kind: 'rank' as const, rowId, before: record.sortKey, after: sortKey }
      await reorder(
        { rowId, toIndex: index, sortKey },
        { ...(before && { beforeRowId: before.rowId }), ...(after && { afterRowId: after.rowId }) },
        opId => recorder.record({ label: 'moveRow', opId, step }),
      )
    },

    writeCells,
    removeRow,
    recordOf,
    /** Whether a row stands where this sort key would put it, on either side of others that have the same one. */
    standsAt(rowId: string, sortKey: string): boolean {
      const { allRecords } = store.snapshot()
      const place = findRow(allRecords, rowId)
      const [above, below] = [allRecords[place - 1], allRecords[place + 1]] as (GridRecord | undefined)[]
      const orderOf = (other: GridRecord) => compareRows(other, { rowId: other.rowId, sortKey })
      return place >= 0 && (!above || orderOf(above) <= 0) && (!below || orderOf(below) >= 0)
    },
    /** Makes a deleted row again, in its old place. */
    async restoreRow(image: RowImage) {
      const { rowId, data, sortKey } = image
      await createRow({ ...image, data: cellsOf(data) }, sortKey ? placeOf(rowId, sortKey) : undefined)
      if (sortKey) await reorder({ rowId, sortKey, toIndex: placeOf(rowId, sortKey) })
    },
    placeRow: (rowId: string, sortKey: string) =>
      reorder({ rowId, sortKey, toIndex: placeOf(rowId, sortKey) }),
  }
}

/** Cells as JSON can hold them. */
function storable(values: Cells): Cells {
  const isLost = (value: CellValue) =>
    value === undefined || (typeof value === 'number' && !Number.isFinite(value))
  return Object.fromEntries(
    Object.entries(values).map(([fieldId, value]) => [fieldId, isLost(value) ? null : value]),
  )
}

function lastKey(records: readonly GridRecord[]): string | null {
  let last: string | null = null
  for (const { sortKey } of records)
    if (sortKey !== undefined && (last === null || sortKey > last)) last = sortKey
  return last
}
