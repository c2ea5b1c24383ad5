import type { GridField } from './field.ts'
import type { Cells, CellValue, GridRecord } from './row.ts'

/** One change of the table that a store holds. */
export type StorePatch =
  | { kind: 'noop' }
  /** `values` may also hold `sortKey`. */
  | { kind: 'setCells'; rowId: string; values: Cells; rev?: number }
  | { kind: 'insertRow'; record: GridRecord; index?: number }
  /** Rows as the server has them, each at the place that its sort key gives it. */
  | { kind: 'placeRows'; records: readonly GridRecord[] }
  | { kind: 'removeRows'; rowIds: readonly string[] }
  | { kind: 'replaceRowId'; from: string; to: string; rev?: number }
  | { kind: 'moveRow'; rowId: string; toIndex: number; sortKey?: string }
  /** `values` holds the cells by row id that a restored field brings back. */
  | {
      kind: 'insertField'
      field: GridField
      index?: number
      values?: Readonly<Record<string, CellValue>>
    }
  | { kind: 'removeField'; fieldId: string }
  /** `values` holds the converted cells by row id. */
  | {
      kind: 'convertField'
      fieldId: string
      field: GridField
      values: Readonly<Record<string, CellValue>>
    }
  /** With `from` equal to `to` this replaces the field's name, flags and configuration. */
  | { kind: 'replaceFieldId'; from: string; to: string; field?: GridField }
  | { kind: 'setFields'; fields: readonly GridField[] }
  | { kind: 'setRecords'; records: readonly GridRecord[]; loadedCount?: number; truncated?: boolean }
  | {
      kind: 'setMeta'
      name?: string
      viewId?: string
      loading?: boolean
      loadedCount?: number
      truncated?: boolean
    }
