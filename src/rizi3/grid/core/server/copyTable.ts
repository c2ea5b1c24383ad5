import { renameInView } from '../journal/remapRequest.ts'
import type { Cells } from '../model/row.ts'
import type { IdPrefix } from './operation.ts'
import { type LogEntry, liveRows, type ServerTable } from './serverState.ts'

/** A new table with everything that another one holds now, under ids of its own. */
export function copyTable(
  source: ServerTable,
  tableId: string,
  newId: (prefix: IdPrefix) => string,
): LogEntry {
  const { table, fields, views } = source
  const fieldIds = new Map(fields.map(({ fieldId }) => [fieldId, newId('fld')]))
  const rename = (fieldId: string) => fieldIds.get(fieldId) ?? fieldId
  const cells = (data: Cells) =>
    Object.fromEntries(Object.entries(data).map(([fieldId, value]) => [rename(fieldId), value]))
  const viewIds = new Map(views.map(({ view }) => [view.viewId, newId('vw')]))
  return {
    tableId,
    created: {
      table: { ...table, tableId, defaultViewId: viewIds.get(table.defaultViewId ?? '') },
      fields: fields.map(field => ({ ...field, tableId, fieldId: rename(field.fieldId) })),
      views: views.map(({ view, ...config }) => ({
        ...(renameInView(config, rename) as typeof config),
        view: { ...view, tableId, viewId: viewIds.get(view.viewId)! },
      })),
      rows: liveRows(source).map(row => ({
        ...row,
        rowId: newId('row'),
        rev: 1,
        data: cells(row.data),
      })),
    },
    events: [],
  }
}
