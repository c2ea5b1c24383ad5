import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridField } from '../model/field.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRecord } from '../model/row.ts'
import { RowList } from './rowList.ts'

/** A table as a store holds it. Never changed: a patch gives a new one. */
export interface TableState {
  readonly tableId: string
  readonly name?: string
  readonly viewId?: string
  /** The first data is still awaited. */
  readonly loading?: boolean
  readonly loadedCount?: number
  /** The records aren't the whole table. */
  readonly truncated?: boolean
  readonly fields: readonly GridField[]
  readonly records: readonly GridRecord[]
}

/** The table after a change; the same object when nothing changes, also for a row or field that isn't there. */
export function applyStorePatch(state: TableState, patch: StorePatch): TableState {
  return applyStorePatches(state, [patch])
}

/** The table after several changes. `shown` is what people see now; rows that come out the same keep its records. */
export function applyStorePatches(
  before: TableState,
  patches: readonly StorePatch[],
  shown: TableState = before,
): TableState {
  const rows = new RowList(before.records, shown.records)
  const state = patches.reduce((table, patch) => applyPatch(table, rows, patch), before)
  const records = rows.done()
  return records === state.records ? state : { ...state, records }
}

/** Changes the rows in place and gives back the table with its other members changed. */
function applyPatch(state: TableState, rows: RowList, patch: StorePatch): TableState {
  switch (patch.kind) {
    case 'setCells': {
      const record = rows.get(patch.rowId)
      if (record) rows.replace(patch.rowId, withCells(record, patch))
      return state
    }
    case 'insertRow': {
      const { record, index } = patch
      if (rows.find(record.rowId) >= 0) return state
      if (index === undefined || record.sortKey === undefined) rows.insert(record, index)
      else rows.place(record)
      return state
    }
    case 'placeRows':
      for (const record of patch.records) rows.place(record)
      return state
    case 'removeRows':
      for (const rowId of patch.rowIds) rows.remove(rowId)
      return state
    case 'replaceRowId': {
      const record = rows.get(patch.from)
      if (record) rows.replace(patch.from, { ...record, rowId: patch.to, ...revision(patch.rev) })
      return state
    }
    case 'moveRow':
      moveRow(rows, patch)
      return state
    case 'insertField': {
      const { field, values } = patch
      const isThere = state.fields.some(each => each.fieldId === field.fieldId)
      // The server's columns may be read before its rows: until then, a restored column has only these cells.
      if (values) setColumn(rows, field.fieldId, values, isThere)
      if (isThere) return state
      const place = Math.min(Math.max(patch.index ?? state.fields.length, 0), state.fields.length)
      return { ...state, fields: [...state.fields.slice(0, place), field, ...state.fields.slice(place)] }
    }
    case 'removeField': {
      const fields = state.fields.filter(field => field.fieldId !== patch.fieldId)
      if (fields.length === state.fields.length) return state
      rows.map(record => (patch.fieldId in record ? withoutCell(record, patch.fieldId) : record))
      return { ...state, fields }
    }
    case 'convertField':
      if (!state.fields.some(field => field.fieldId === patch.fieldId)) return state
      setColumn(rows, patch.fieldId, patch.values)
      return withField(state, patch.fieldId, patch.field)
    case 'replaceFieldId': {
      const { from, to } = patch
      const field = state.fields.find(each => each.fieldId === from)
      if (!field) return state
      if (from !== to) {
        rows.map(record => (from in record ? { ...withoutCell(record, from), [to]: record[from] } : record))
      }
      return withField(state, from, patch.field ?? { ...field, fieldId: to })
    }
    case 'setFields':
      return withFields(state, patch.fields)
    case 'setRecords':
      rows.replaceAll(patch.records)
      return withMeta(state, {
        loadedCount: patch.loadedCount ?? patch.records.length,
        truncated: patch.truncated,
      })
    case 'setMeta': {
      const { kind, ...meta } = patch
      return withMeta(state, meta)
    }
    default:
      return state
  }
}

export function withCells(
  record: GridRecord,
  { values, rev }: Extract<StorePatch, { kind: 'setCells' }>,
): GridRecord {
  return { ...record, ...values, ...revision(rev) }
}

/** By its key, a row stays in its place among rows that come and go while the patch is pending. */
function moveRow(rows: RowList, patch: Extract<StorePatch, { kind: 'moveRow' }>): void {
  const { rowId, sortKey } = patch
  const record = rows.get(rowId)
  if (!record) return
  if (sortKey !== undefined) {
    rows.place({ ...record, sortKey })
    return
  }
  const toIndex = Math.min(Math.max(patch.toIndex, 0), rows.length - 1)
  if (rows.find(rowId) === toIndex) return
  rows.remove(rowId)
  rows.insert(record, toIndex)
}

function setColumn(
  rows: RowList,
  fieldId: string,
  values: Readonly<Record<string, unknown>>,
  onlyMissing = false,
): void {
  rows.map(record =>
    Object.hasOwn(values, record.rowId) &&
    record[fieldId] !== values[record.rowId] &&
    !(onlyMissing && fieldId in record)
      ? { ...record, [fieldId]: values[record.rowId] }
      : record,
  )
}

function withoutCell(record: GridRecord, fieldId: string): GridRecord {
  const { [fieldId]: _cell, ...rest } = record
  return rest as GridRecord
}

function withField(state: TableState, fieldId: string, field: GridField): TableState {
  return withFields(
    state,
    state.fields.map(each => (each.fieldId === fieldId ? field : each)),
  )
}

/** Fields that come again as they were keep their objects, so that nobody builds columns anew. */
function withFields(state: TableState, fields: readonly GridField[]): TableState {
  const known = new Map(state.fields.map(field => [field.fieldId, field]))
  const next = fields.map(field => {
    const before = known.get(field.fieldId)
    return before && isEqualJson(before, field) ? before : field
  })
  const isSame =
    next.length === state.fields.length && next.every((field, place) => field === state.fields[place])
  return isSame ? state : { ...state, fields: next }
}

function withMeta(state: TableState, meta: Partial<TableState>): TableState {
  const changes = Object.entries(meta).filter(
    ([key, value]) => value !== undefined && value !== state[key as keyof TableState],
  )
  return changes.length ? { ...state, ...Object.fromEntries(changes) } : state
}

function revision(rev: number | undefined) {
  return rev === undefined ? undefined : { rev }
}
