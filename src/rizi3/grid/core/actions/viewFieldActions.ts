import { generateObjectId } from '../model/ids.ts'
import type { ColumnChange, ViewColumn } from '../model/view.ts'
import { defaultColumns } from '../query/columns.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { ViewStore } from '../store/viewStore.ts'
import type { AddedField, NewField } from './fieldActions.ts'
import { resolveInsertIndex } from './insertIndex.ts'
import type { WriteActions } from './writeActions.ts'

/** Saves a view's columns elsewhere than in its configuration. */
type ColumnWriter = (change: {
  columns: readonly ColumnChange[]
  columnOrder: readonly string[]
}) => Promise<unknown>

/**
 * The actions of a table as one view offers them: its columns keep their order when one is added, and rows move among those
 * that it shows.
 */
export function wrapFieldActions(
  session: { actions: WriteActions; persistence: Pick<GridPersistence, 'viewConfig'>; tableId: string },
  view: ViewStore,
  saveColumns?: ColumnWriter,
): WriteActions {
  const { actions, persistence, tableId } = session

  /** The server may give a new field another id. */
  function rename(from: string, to: string) {
    view.setColumns(
      view.getColumns()?.map(column => (column.fieldId === from ? { ...column, fieldId: to } : column)),
    )
  }

  async function keep(viewId: string | undefined, columns: readonly ViewColumn[], isPlaced: boolean) {
    if (saveColumns) {
      const changes = columns.map(({ fieldId, show = true, width }) => ({
        fieldId,
        show,
        ...(width !== undefined && { width }),
      }))
      await saveColumns({ columns: changes, columnOrder: columns.map(column => column.fieldId) })
    } else if (viewId) {
      const config = view.getViewConfig() ?? {}
      await persistence.viewConfig.update(tableId, viewId, record => {
        return { ...record, tableId, viewId, config, columns, updatedAt: Date.now() }
      })
      if (isPlaced) await actions.saveColumnOrder(viewId, columns)
    }
  }

  return {
    ...actions,
    moveRow: move => actions.moveRow(move, view.snapshot().records),
    batch: (label, work) =>
      actions.batch(label, together =>
        work(wrapFieldActions({ actions: together, persistence, tableId }, view, saveColumns)),
      ),
    get unrecorded() {
      return wrapFieldActions({ actions: actions.unrecorded, persistence, tableId }, view, saveColumns)
    },

    async addField(request: NewField): Promise<AddedField> {
      const { fieldId = generateObjectId() } = request
      const { fields, allFields = fields, viewId } = view.snapshot()
      const before = view.getColumns()
      const order = allFields
        .filter(field => field.fieldId !== fieldId)
        .map(field => ({ fieldId: field.fieldId }))
      order.splice(resolveInsertIndex(allFields, request) ?? order.length, 0, { fieldId })
      const columns = defaultColumns(order).map(column => {
        return { ...before?.find(each => each.fieldId === column.fieldId), ...column }
      })
      view.setColumns(columns)
      try {
        const added = await actions.addField({ ...request, fieldId })
        if (added.refused) view.setColumns(before)
        else await keep(viewId, columns, request.anchorFieldId !== undefined)
        void added.settled.then(serverId => serverId && rename(fieldId, serverId))
        return added
      } catch (error) {
        view.setColumns(before)
        throw error
      }
    },
  }
}
