/** A cell's JSON value in the form that its field's type uses. Absent and null both mean an empty cell. */
export type CellValue = unknown

/** Cells by field id. */
export type Cells = Readonly<Record<string, CellValue>>

/** A row as the server sends it and the durable cache keeps it. */
export interface GridRow {
  rowId: string
  /** 1 or more for a row that the server knows; every effective change raises it by one. */
  rev: number
  /** The row's place: rows are ordered by it, see `compareRows`. */
  sortKey?: string
  data: Cells
  createBy?: string
  createTime?: number
  updateBy?: string
  updateTime?: number
  /** A tombstone: kept so that a late event can't bring the row back. */
  deleted?: boolean
}

/** The flat form of a row that the table store holds and the canvas paints: one more member per field with a value. */
export interface GridRecord {
  readonly rowId: string
  /** 0 for a row made here and not yet confirmed. */
  readonly rev: number
  readonly sortKey?: string
  /** Besides the cells: who made and changed the row, and when, as in `GridRow`. */
  readonly [fieldId: string]: CellValue
}
