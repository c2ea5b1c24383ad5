import type { GridField, GridRecord } from '../../core/index.ts'
import { tableShownIn } from '../content/mountedTables.ts'
import { groupLabel } from '../groups/groupLabel.ts'
import { groupRows } from '../groups/groupRows.ts'
import { groupingField } from '../groups/rowGroups.ts'
import { SIZE } from '../tokens.ts'

/** What a table shows, as plain data that can be drawn elsewhere or later. */
export interface GridExportSnapshot {
  tableId: string
  name: string
  fields: readonly GridField[]
  /** Of the fields' columns, in CSS pixels. */
  widths: readonly number[]
  /** A view without groups has one without a label. */
  groups: readonly { label: string; rows: readonly GridRecord[] }[]
}

/**
 * Reads what a database shows, once it is loaded; null when it can't be. `surface` is its element with the attribute
 * `data-grid-export-surface`.
 */
export async function captureGridExportSnapshot(surface: Element): Promise<GridExportSnapshot | null> {
  const view = await loadedTable(surface)
  if (!view) return null
  const { fields, records, name = '' } = view.store.snapshot()
  const widths = new Map(view.store.getColumns()?.map(column => [column.fieldId, column.width]))
  const field = groupingField(view)
  const [group] = view.store.getViewConfig()?.groups ?? []
  const groups =
    field && records.length
      ? groupRows(records, field, group!).map(each => ({
          label: groupLabel(field, each),
          rows: each.records,
        }))
      : [{ label: '', rows: records }]
  return {
    tableId: fields[0].tableId,
    name,
    fields,
    widths: fields.map(({ fieldId }) => widths.get(fieldId) ?? SIZE.colWidth),
    groups,
  }
}

/** Whoever waits sets the limit. */
async function loadedTable(surface: Element) {
  while (surface.isConnected) {
    const view = tableShownIn(surface)
    const { loading, fields } = view?.store.snapshot() ?? {}
    if (view?.state().isRead && !loading && fields?.length) return view
    // It is undefined until the table has been opened for the first time.
    if (loading === false && !fields?.length) return null
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  return null
}
