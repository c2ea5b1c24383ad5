import type { PartialViewWrite, ViewSetting } from '../model/view.ts'
import type { ViewConfigChanges, ViewIntent, ViewOperation } from '../model/viewIntent.ts'
import { mergeColumns } from '../query/columns.ts'
import { encodeFilters } from '../query/filterForms.ts'
import {
  applyViewPatch,
  dropFieldFromViewWrite,
  type ViewConfigPatch,
  wireGrouping,
} from '../query/viewWrites.ts'
import { canonicalRecoveryJson } from '../storage/recovery.ts'

/** Whether the newer changes set everything that the older ones set. */
export function changesCovered(older: ViewConfigChanges, newer: ViewConfigChanges): boolean {
  return Object.keys(changesNotCovered(older, newer)).length === 0
}

/** What the older changes set and the newer ones don't. */
export function changesNotCovered(older: ViewConfigChanges, newer: ViewConfigChanges): ViewConfigChanges {
  const parts = Object.entries(older.query ?? {}).filter(([part]) => !(part in (newer.query ?? {})))
  const columns = (older.columns ?? []).flatMap(({ fieldId, ...settings }) => {
    const set = newer.columns?.find(column => column.fieldId === fieldId)
    const left = Object.entries(settings).filter(
      ([setting, value]) => value !== undefined && set?.[setting as keyof typeof settings] === undefined,
    )
    return left.length ? { fieldId, ...Object.fromEntries(left) } : []
  })
  return {
    ...(parts.length > 0 && { query: Object.fromEntries(parts) }),
    ...(columns.length > 0 && { columns }),
    ...(older.columnOrder && !newer.columnOrder && { columnOrder: older.columnOrder }),
  }
}

/** The changes without a field that is gone. What loses its last entry isn't changed any more. */
export function withoutField(changes: ViewConfigChanges, fieldId: string): ViewConfigChanges {
  const write = { ...viewConfigPatch(changes, ''), opId: '', clientId: '' }
  const left = dropFieldFromViewWrite(write, fieldId)
  if (!left) return {}
  const { columns, columnOrder } = left
  const query = applyViewPatch(null, left).config
  return {
    ...(Object.keys(query).length > 0 && { query }),
    ...(columns && { columns }),
    ...(columnOrder && { columnOrder }),
  }
}

/** The settings of a view that the changes set. */
export function changedSettings({ query = {}, ...columns }: ViewConfigChanges): string[] {
  return [...Object.keys(query), ...Object.keys(columns)]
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

/** A configuration change in the form that the server takes. */
export function viewConfigPatch(
  { query = {}, columns, columnOrder }: ViewConfigChanges,
  viewId: string,
): ViewConfigPatch {
  const settings: Partial<Pick<PartialViewWrite, ViewSetting>> = {
    ...('filter' in query && { filters: encodeFilters(query.filter) }),
    ...('sorts' in query && { sorts: query.sorts ?? [] }),
    ...('groups' in query && { grouping: wireGrouping(query.groups?.[0]) }),
    ...(columns && { columns }),
    ...(columnOrder && { columnOrder }),
  }
  return { viewId, updateMask: Object.keys(settings) as ViewSetting[], ...settings }
}

/** The write that carries a configuration change to the server. */
export function toViewConfigWrite(
  { intent, writeId }: Pick<ViewOperation, 'intent' | 'writeId'>,
  viewId: string,
  clientId: string,
): PartialViewWrite {
  if (intent.kind !== 'saveConfig') throw new Error('Not a config operation')
  return { ...viewConfigPatch(intent.changes, viewId), opId: writeId, clientId }
}

/** A text that is the same for equal intents only. */
export function viewDraftIntentKey(intent: ViewIntent): string {
  return canonicalRecoveryJson(intent)
}
