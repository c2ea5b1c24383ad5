import { isRecord } from '../../../common/isRecord.ts'
import { type FieldChanges, type FieldConfig, type GridField, hasSpec } from '../core/index.ts'
import type { GridTableHandle } from '../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS } from './gridCommands.ts'
import type { GridPayload } from './gridEvents.ts'
import { bindTableCommands } from './mountedTables.ts'

const DEFAULT_TYPE = 'SINGLE_LINE_TEXT'

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** Lets the host add, change and delete the columns of a mounted table. */
export function bindFieldCommands(handle: GridTableHandle): () => void {
  const { fieldCreate, fieldUpdate, fieldDelete } = GRID_IN_EVENTS
  const writable =
    (name: string, run: (payload: GridPayload) => Promise<unknown> | undefined) => (payload: GridPayload) => {
      if (handle.isReadonly?.())
        return console.warn(`[grid] ${name} 被拒绝：表格处于只读态（无编辑权限）`, payload)
      // Failures are told where they happen.
      run(payload)?.catch(() => {})
    }
  return bindTableCommands(handle, {
    [fieldCreate]: writable(fieldCreate, payload => handle.addField(readNewField(payload))),
    [fieldUpdate]: writable(fieldUpdate, payload => {
      const field = findTargetField(handle, fieldUpdate, payload)
      const changes = field && readChanges(payload, field)
      if (!changes) return
      if (Object.keys(changes).length) return handle.updateField(field, changes)
      console.warn(`[grid] ${fieldUpdate} 没带任何可改字段，已忽略`, payload)
    }),
    [fieldDelete]: writable(fieldDelete, payload => {
      const field = findTargetField(handle, fieldDelete, payload)
      if (!field) return
      if (!field.isPrimary) return handle.deleteField(field, handle.fields().indexOf(field))
      console.warn(`[grid] ${fieldDelete} 不能删除主字段，已忽略`, payload)
    }),
  })
}

function readNewField(payload: GridPayload) {
  const { uidt, colConfig, anchorFieldId, position } = payload
  const name = trimmed(payload.name)
  if (!name) console.warn(`[grid] ${GRID_IN_EVENTS.fieldCreate} 没带列名，将用「类型名 + 序号」`, payload)
  const isKnown = typeof uidt === 'string' && hasSpec(uidt)
  if (!isKnown) {
    console.warn(`[grid] ${GRID_IN_EVENTS.fieldCreate} 没带 uidt，按 ${DEFAULT_TYPE} 处理`, payload)
  }
  return {
    name,
    uidt: isKnown ? uidt : DEFAULT_TYPE,
    ...(isRecord(colConfig) && { colConfig: colConfig as FieldConfig }),
    ...(trimmed(anchorFieldId) && { anchorFieldId: String(anchorFieldId) }),
    ...((position === 'left' || position === 'right') && { position: position as 'left' | 'right' }),
  }
}

function readChanges(payload: GridPayload, field: GridField): FieldChanges {
  const { required, colConfig, uidt } = payload
  const name = trimmed(payload.name)
  const ignored = (reason: string) =>
    console.warn(`[grid] ${GRID_IN_EVENTS.fieldUpdate} 的 ${reason}，已忽略该键`, payload)
  if ('name' in payload && !name) ignored('name 是空白')
  const isKnown = typeof uidt === 'string' && hasSpec(uidt)
  if (uidt !== undefined && !isKnown) ignored('uidt 未登记')
  // The configuration is written as a whole: what the host leaves out of it, such as the options, stays.
  const kept = isKnown && uidt !== field.uidt ? {} : field.colConfig
  return {
    ...(name && { name }),
    ...(typeof required === 'boolean' && { required }),
    ...(isRecord(colConfig) && Object.keys(colConfig).length > 0 && { colConfig: { ...kept, ...colConfig } }),
    ...(isKnown && { uidt }),
  }
}

function findTargetField(handle: GridTableHandle, name: string, payload: GridPayload): GridField | undefined {
  const { fieldId } = payload
  if (typeof fieldId !== 'string' || !fieldId) {
    console.warn(`[grid] ${name} 没带 fieldId，无法定位要改哪一列，已忽略`, payload)
    return undefined
  }
  const field = handle.findField(fieldId)
  if (!field) console.warn(`[grid] ${name} 的 fieldId 不在当前表里，已忽略`, fieldId, payload)
  return field
}
