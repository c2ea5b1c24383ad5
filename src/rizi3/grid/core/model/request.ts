import type { FieldConfig } from './field.ts'
import type { Cells, CellValue } from './row.ts'
import type { FullViewWrite, PartialViewWrite } from './view.ts'
import type { ViewTarget } from './viewIntent.ts'

/** What every write carries. The same `opId` on every retry lets the server recognise a repetition. */
interface WriteIdentity {
  opId: string
  clientId: string
}

/** A change that has to reach the server, as the journal keeps it. */
export type GridRequest = {
  [Kind in keyof RequestBodies]: { kind: Kind; body: RequestBodies[Kind] }
}[keyof RequestBodies]

export type RequestKind = keyof RequestBodies

/** The request of one kind. */
export type RequestOf<Kind extends RequestKind> = Extract<GridRequest, { kind: Kind }>

interface RequestBodies {
  'row/create': WriteIdentity & { tableId: string; rowId: string; data: Cells }
  'row/update-cells': WriteIdentity & { tableId: string; changes: readonly RowChange[] }
  'row/delete': WriteIdentity & { tableId: string; rowIds: readonly string[] }
  'row/reorder': WriteIdentity & {
    tableId: string
    rowId: string
    sortKey?: string
    /** The row that will stand directly before the moved one. */
    beforeRowId?: string
    /** The row that will stand directly after the moved one. */
    afterRowId?: string
  }
  'field/create': WriteIdentity & {
    tableId: string
    fieldId: string
    name: string
    uidt: string
    colConfig?: FieldConfig
  }
  'field/update': WriteIdentity & FieldChanges & { fieldId: string }
  'field/delete': WriteIdentity & { fieldId: string }
  'field/convert': WriteIdentity & {
    tableId: string
    fieldId: string
    targetUidt: string
    colConfig?: FieldConfig
    /** The new value of every row. */
    cells: readonly { rowId: string; value: CellValue }[]
    /** Undo and redo of a conversion reuse its id. */
    convertId: string
    op: 'CONVERT' | 'UNDO' | 'REDO'
  }
  'field/restore': WriteIdentity & { fieldId: string }
  'view/config': PartialViewWrite | FullViewWrite
  'view/create': WriteIdentity & { tableId: string; name: string }
  'view/duplicate': WriteIdentity & { tableId: string; source: ViewTarget; name: string }
  'view/rename': WriteIdentity & { tableId: string; target: ViewTarget; name: string }
  'view/delete': WriteIdentity & { tableId: string; target: ViewTarget }
  'view/reorder': WriteIdentity & { tableId: string; targets: readonly ViewTarget[] }
}

export interface RowChange {
  rowId: string
  values: Cells
}

export interface FieldChanges {
  name?: string
  required?: boolean
  colConfig?: FieldConfig
}
