import {
  type CellValue,
  type GridField,
  type GridRecord,
  gridTrace,
  type ViewStore,
  type WriteActions,
} from '../../core/index.ts'
import type { CellPlace } from './gridCanvas.ts'

const isEmpty = (value: CellValue) => value === undefined || value === null || value === ''

/** Whether writing the one over the other would change nothing. */
export function sameStoredValue(a: CellValue, b: CellValue): boolean {
  if (isEmpty(a) || isEmpty(b)) return isEmpty(a) && isEmpty(b)
  if (typeof a !== 'object' || typeof b !== 'object') return a === b
  return JSON.stringify(a) === JSON.stringify(b)
}

/** The cell that a place names now, also when the server has given its row or column another id since. */
export function cellAt(
  store: ViewStore,
  place: CellPlace,
): { field: GridField; record?: GridRecord; rowId: string } | null {
  const { fields, allRecords, allFields = fields } = store.snapshot()
  const [rowId, fieldId] = [store.currentId(place.rowId), store.currentId(place.fieldId)]
  const field = allFields.find(each => each.fieldId === fieldId)
  return field ? { field, rowId, record: allRecords.find(each => each.rowId === rowId) } : null
}

const withType = (value: CellValue) => `${JSON.stringify(value)}(${typeof value})`

/** Writes a cell, unless it holds the value already. An editor says what it began with, null for an empty cell. */
export async function commitCell(
  { store, actions }: { store: ViewStore; actions: WriteActions },
  place: CellPlace,
  value: CellValue,
  seen?: CellValue,
): Promise<void> {
  const cell = cellAt(store, place)
  if (!cell) return gridTrace('cell:丢弃', { ...place })
  const { field, record, rowId } = cell
  const { fieldId } = field
  const isStored = record !== undefined && sameStoredValue(record[fieldId], value)
  gridTrace('cell:提交判定', {
    行: rowId,
    列: fieldId,
    旧: withType(record?.[fieldId]),
    新: withType(value),
    判定: isStored ? '未变→不发 op' : record ? '有变→发 op' : '行不在→照发',
  })
  if (!isStored) await actions.updateCell({ rowId, fieldId, value, seen })
}
