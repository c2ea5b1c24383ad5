import type { PartialViewWrite, ViewSetting } from '../model/view.ts'
import type { ViewConfigChanges, ViewIntent, ViewOperation } from '../model/viewIntent.ts'
import { canonicalRecoveryJson } from '../storage/recovery.ts'
import { mergeColumns } from './columns.ts'
import { encodeFilters } from './filterForms.ts'
import { wireGrouping } from './viewWrites.ts'

/** Whether the newer changes set everything that the older ones set. */
export function changesCovered(older: ViewConfigChanges, newer: ViewConfigChanges): boolean {
  const newerColumns = new Map(newer.columns?.map(column => [column.fieldId, column]))
  return (
    Object.keys(older.query ?? {}).every(part => newer.query && part in newer.query) &&
    (older.columnOrder === undefined || newer.columnOrder !== undefined) &&
    (older.columns ?? []).every(({ fieldId, width, show }) => {
      const column = newerColumns.get(fieldId)
      return (
        column !== undefined &&
        (width === undefined || column.width !== undefined) &&
        (show === undefined || column.show !== undefined)
      )
    })
  )
}

/** One change that leaves a view as the older and then the newer one would. */
export function mergeConfigChanges(older: ViewConfigChanges, newer: ViewConfigChanges): ViewConfigChanges {
  const columns = mergeColumns(older.columns ?? [], newer.columns ?? [])
  const columnOrder = newer.columnOrder ?? older.columnOrder
  return {
    ...((older.query || newer.query) && { query: { ...older.query, ...newer.query } }),
    ...(columns.length > 0 && { columns }),
    ...(columnOrder && { columnOrder }),
  }
}

/** The write that carries a configuration change to the server. */
export function toViewConfigWrite(
  { intent, writeId }: Pick<ViewOperation, 'intent' | 'writeId'>,
  viewId: string,
  clientId: string,
): PartialViewWrite {
  if (intent.kind !== 'saveConfig') throw new Error('Not a config operation')
  const { query = {}, columns, columnOrder } = intent.changes
  const settings: Partial<Pick<PartialViewWrite, ViewSetting>> = {
    ...('filter' in query && { filters: encodeFilters(query.filter) }),
    ...('sorts' in query && { sorts: query.sorts ?? [] }),
    ...('groups' in query && { grouping: wireGrouping(query.groups?.[0]) }),
    ...(columns && { columns }),
    ...(columnOrder && { columnOrder }),
  }
  return { viewId, opId: writeId, clientId, updateMask: Object.keys(settings) as ViewSetting[], ...settings }
}

/** A text that is the same for equal intents only. */
export function viewDraftIntentKey(intent: ViewIntent): string {
  return canonicalRecoveryJson(intent)
}
