import type { GridField } from '../model/field.ts'
import type { ViewColumn } from '../model/view.ts'
import { defaultColumns } from '../query/columns.ts'
import { isLocalFieldId } from '../reconcile/localSkeleton.ts'
import type { TableUpdate } from '../rows/rowCoordinator.ts'
import type { SessionParts } from './sessionParts.ts'

interface Actions {
  saveColumnOrder(viewId: string, columns: readonly ViewColumn[]): Promise<void>
}

/**
 * Joins a table that was begun on this device with the one that the server has made for it since. What was typed meanwhile
 * moves to the server's first column. Nothing may be sent before.
 */
export function createPromotion(parts: SessionParts, actions: Actions) {
  const { options, store, coordinator, recorder, drafts } = parts
  const { tableId, syncApi } = options
  let running: Promise<boolean> | undefined
  let promotedFor: string | undefined

  /** The table's first column as long as only this device knows it. */
  const localPrimary = (fields: readonly GridField[]) => fields.find(field => isLocalFieldId(field.fieldId))

  async function promote(serverId: string): Promise<boolean> {
    const { meta } = await coordinator.read()
    if (meta.promotedFor !== serverId) {
      const before = localPrimary(meta.fields)
      if (!before) await coordinator.promote(serverId)
      else if (!(await join(serverId, before.fieldId))) return false
    }
    promotedFor = serverId
    return true
  }

  async function join(serverId: string, localFieldId: string): Promise<boolean> {
    const schema = await syncApi.schema(tableId)
    const primary = schema?.fields.find(field => field.isPrimary) ?? schema?.fields[0]
    if (!parts.isActive()) return false
    if (!schema || !primary) {
      options.onTrace?.('promote:schema-failed', { 表: serverId })
      return false
    }
    const { fields, views, defaultViewId } = schema
    await coordinator.promote(serverId, {
      schema: { fields, views, defaultViewId },
      localPrimary: localFieldId,
      primary: primary.fieldId,
    })
    options.onTrace?.('promote:done', { 表: serverId, 列: fields.length })
    if (defaultViewId) await keepColumnOrder(defaultViewId)
    return true
  }

  /** Columns that were added here stand where people put them. */
  async function keepColumnOrder(viewId: string) {
    const onServer = await syncApi.viewColumns(viewId)
    const { fields } = store.snapshot()
    if (onServer?.length !== 0) {
      const reason = onServer ? '服务端已有列序' : '读不到列配置'
      options.onTrace?.('promote:column-order-skip', { 原因: reason, 列: onServer?.length ?? '-' })
    } else if (fields.length > 1) {
      await actions
        .saveColumnOrder(viewId, defaultColumns(fields))
        .catch(error => options.onTrace?.('promote:column-order-failed', { 原因: error }))
    }
  }

  return {
    /** False when the server's table can't be read now. */
    async ensure(): Promise<boolean> {
      const serverId = options.wireTableId?.()
      if (!serverId || serverId === tableId || serverId === promotedFor) return true
      running ??= promote(serverId).finally(() => {
        running = undefined
      })
      return running
    },

    /** Another tab may have done it: what is shown follows. */
    follow({ meta, serverId }: TableUpdate) {
      if (!options.wireTableId || !meta.promotedFor || promotedFor) return
      const before = localPrimary(store.snapshot().fields)
      const to = before && serverId('field', before.fieldId)
      if (!before || to === before.fieldId) return
      const field = meta.fields.find(each => each.fieldId === to)
      store.renameField(before.fieldId, to!, field)
      recorder.remapField(before.fieldId, to!)
      drafts.remapFieldId(before.fieldId, to!).catch(error => options.onDraftError?.(error))
      options.onTrace?.('promote:primary-remap', { 旧: before.fieldId, 新: to })
    },
  }
}
