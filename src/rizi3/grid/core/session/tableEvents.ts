import type { RealtimeOp } from '../model/realtimeOp.ts'
import { isRowEvent } from '../rows/rowEvents.ts'
import type { SessionParts } from './sessionParts.ts'

/** What has to be read again after an event that isn't about a row. Conversions and restored columns change cells without telling which. */
export function effectOf(op: RealtimeOp): 'none' | 'columns' | 'cells' {
  if (isRowEvent(op) || op.type === 'TABLE_UPDATE' || op.type === 'VIEW_CHANGE') return 'none'
  return /convert|restore/i.test(op.type) ? 'cells' : 'columns'
}

/** Takes over a new title of the table, and tells the views of what happened to them. */
export function applyTableEvent(
  { store, views, options }: SessionParts,
  { type, changes = {} }: RealtimeOp,
): void {
  if (type === 'TABLE_UPDATE') {
    if (typeof changes.title === 'string' && changes.title)
      store.setBase({ kind: 'setMeta', name: changes.title })
  }
  if (type === 'VIEW_CHANGE') {
    const action = typeof changes.action === 'string' ? changes.action : 'update'
    const viewId = action === 'reorder' ? '' : changes.viewId
    if (typeof viewId === 'string' && (viewId || action === 'reorder')) {
      views.changed(viewId, action).catch(error => options.onDraftError?.(error))
    }
  }
}
