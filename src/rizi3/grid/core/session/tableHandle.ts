import type { NewField } from '../actions/fieldActions.ts'
import { getGridRowTimeline, type RowTimeline } from '../flush/gridApi.ts'
import { compileFormulas } from '../formula/computeFormulas.ts'
import type { GridField } from '../model/field.ts'
import type { FieldChanges } from '../model/request.ts'
import type { Cells } from '../model/row.ts'
import type { GridSession } from './gridSession.ts'

interface TableHandleOptions {
  isReadonly?(): boolean
  /** Told of a new column that wasn't asked for beside another one. */
  onFieldAdded?(fieldId: string): void
  wireTableId?(): string | undefined
}

const HISTORY_PAGE = 20

/** What the host can do to an open table. */
export function createTableHandle(tableId: string, session: GridSession, options: TableHandleOptions = {}) {
  const { isReadonly, onFieldAdded, wireTableId } = options
  const { store, actions } = session
  return {
    tableId,
    clientId: session.clientId,
    wireTableId,
    ...(isReadonly && { isReadonly }),

    fields: (): readonly GridField[] => store.snapshot().fields,
    /** Also finds a field by the id that it had before the server named it. */
    findField: (fieldId: string): GridField | undefined => store.getField(store.currentId(fieldId)),
    async addField(input: NewField): Promise<GridField | null> {
      const { fieldId } = await actions.addField(input)
      if (fieldId && !input.anchorFieldId) onFieldAdded?.(fieldId)
      return store.getField(fieldId) ?? null
    },
    updateField: (field: GridField, changes: FieldChanges) => actions.updateField(field, changes),
    deleteField: (field: GridField, index: number) => actions.deleteField(field, index),

    /** A row's cells by field, with what formulas give, also of a row that the view hides. */
    rowValues(id: string): Cells | null {
      const { allRecords, fields } = store.snapshot()
      const rowId = store.currentId(id)
      const stored = allRecords.find(each => each.rowId === rowId)
      const record = stored && (compileFormulas(fields)?.(stored) ?? stored)
      return record ? Object.fromEntries(fields.map(({ fieldId }) => [fieldId, record[fieldId]])) : null
    },

    handOffQueue: session.handOffQueue,
    settleExternal: session.settleExternal,

    async loadRowHistory(rowId: string, { pageCursor }: { pageCursor?: string } = {}): Promise<RowTimeline> {
      const serverTableId = wireTableId ? wireTableId() : tableId
      if (!serverTableId) throw new Error('provisional: 表尚未创建，没有服务端历史')
      const { code, msg, data } = await getGridRowTimeline({
        tableId: serverTableId,
        rowId: store.currentId(rowId),
        pageSize: HISTORY_PAGE,
        ...(pageCursor && { pageCursor }),
      })
      if (code !== 0 || !data) throw new Error(msg || `code=${code}`)
      return data
    },
  }
}
