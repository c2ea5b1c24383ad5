import type { NewWrite } from '../journal/opJournal.ts'
import { MAX_FIELDS } from '../model/contract.ts'
import type { FieldConfig, GridField } from '../model/field.ts'
import { hasSpec, initialFieldConfig, isReadonlyField, specOf } from '../model/fieldTypes.ts'
import { generateObjectId } from '../model/ids.ts'
import type { FieldChanges, RequestOf } from '../model/request.ts'
import type { Cells, CellValue } from '../model/row.ts'
import { t } from '../runtime.ts'
import type { ActionContext } from './actionContext.ts'
import type { ColumnImage } from './historyStep.ts'
import { type InsertRequest, resolveInsertIndex } from './insertIndex.ts'
import type { OnShown } from './writePath.ts'

export interface NewField extends InsertRequest {
  fieldId?: string
  name: string
  uidt: string
  colConfig?: FieldConfig
}

export interface AddedField {
  /** Empty when the field was refused. */
  fieldId: string
  settled: Promise<string | null>
  refused?: 'fields'
}

interface Conversion {
  settled: Promise<string | null> | null
  /** Why nothing was converted. */
  refused?: 'noop' | 'truncated' | 'readonly'
}

export interface FieldActionOptions {
  migrateValue?(before: GridField, after: GridField, value: CellValue): CellValue
  /** A name for a field that was added without one. */
  defaultFieldName?(uidt: string, names: readonly string[]): string
}

export type FieldActions = ReturnType<typeof createFieldActions>

export const isBlankFieldName = (name: string | undefined) => !name?.trim()

/** The server leaves alone what a request doesn't name, so undo has to spell out what is unset. */
export function settingOf(field: GridField, key: keyof FieldChanges) {
  const unset: FieldChanges = { required: false, colConfig: initialFieldConfig(specOf(field.uidt).config) }
  return field[key] ?? unset[key]
}

/** What people do to columns. */
export function createFieldActions(context: ActionContext, options: FieldActionOptions = {}) {
  const { store, tableId, clientId, newOpId, path, recorder, awaitSettled } = context

  async function writeUpdate(field: GridField, changes: FieldChanges, onShown?: OnShown): Promise<string> {
    const opId = newOpId()
    const { fieldId } = field
    const write: NewWrite = {
      opId,
      step: 'field/update',
      patch: { kind: 'replaceFieldId', from: fieldId, to: fieldId, field: { ...field, ...changes } },
      request: { kind: 'field/update', body: { fieldId, opId, clientId, ...changes } },
    }
    await path.write(write, {}, onShown)
    return opId
  }

  async function writeConversion(
    field: GridField,
    { uidt, colConfig, values }: ColumnImage,
    convertId: string,
    op: RequestOf<'field/convert'>['body']['op'],
    onShown?: OnShown,
  ): Promise<string> {
    // It replaces every cell of the column, also those that others write until it is sent.
    if (context.isConnected?.() === false) {
      const message = t('common.operation.failed.label')
      context.onError?.({ kind: 'saveFailed', step: 'field/convert', message })
      throw new Error('Columns cannot be converted offline')
    }
    const opId = newOpId()
    const { fieldId } = field
    const { colConfig: _old, ...others } = field
    const config = colConfig && { colConfig }
    const cells = Object.entries(values).map(([rowId, value]) => ({ rowId, value }))
    const write: NewWrite = {
      opId,
      step: 'field/convert',
      patch: { kind: 'convertField', fieldId, field: { ...others, uidt, ...config }, values },
      request: {
        kind: 'field/convert',
        body: { tableId, fieldId, targetUidt: uidt, ...config, cells, convertId, op, opId, clientId },
      },
    }
    await path.write(write, {}, onShown)
    return opId
  }

  async function writeDeletion({ fieldId }: GridField, onShown?: OnShown): Promise<void> {
    const opId = newOpId()
    const write: NewWrite = {
      opId,
      step: 'field/delete',
      patch: { kind: 'removeField', fieldId },
      request: { kind: 'field/delete', body: { fieldId, opId, clientId } },
    }
    await path.write(write, {}, onShown)
  }

  /** Brings a deleted column back with the cells that it held. */
  async function restoreField(field: GridField, index: number, values?: Cells): Promise<void> {
    const opId = newOpId()
    const { fieldId } = field
    await path.write({
      opId,
      step: 'field/restore',
      patch: { kind: 'insertField', field, index, ...(values && { values }) },
      request: { kind: 'field/restore', body: { fieldId, opId, clientId } },
    })
  }

  function cellsOf(fieldId: string): Cells {
    return Object.fromEntries(
      store.snapshot().allRecords.map(record => [record.rowId, record[fieldId] ?? null]),
    )
  }

  /** The column with the cells that it holds now, as another type. */
  function converted(field: GridField, { uidt, colConfig }: Omit<ColumnImage, 'values'>): ColumnImage {
    const { migrateValue = (_before: GridField, _after: GridField, value: CellValue) => value } = options
    const after: GridField = { ...field, uidt, colConfig }
    const cells = Object.entries(cellsOf(field.fieldId))
    const values = cells.map(([rowId, value]) => [rowId, migrateValue(field, after, value)])
    return { uidt, colConfig, values: Object.fromEntries(values) }
  }

  async function convertFieldType(
    field: GridField,
    targetUidt: string,
    given?: FieldConfig,
  ): Promise<Conversion> {
    if (field.uidt === targetUidt) return { settled: null, refused: 'noop' }
    // The conversion carries every cell, so it needs every row.
    if (store.snapshot().truncated) return { settled: null, refused: 'truncated' }
    if (isReadonlyField(field) || !hasSpec(targetUidt) || specOf(targetUidt).readonly) {
      return { settled: null, refused: 'readonly' }
    }
    const colConfig = given ?? configAfter(field, targetUidt)
    const before: ColumnImage = {
      uidt: field.uidt,
      colConfig: field.colConfig,
      values: cellsOf(field.fieldId),
    }
    const target = converted(field, { uidt: targetUidt, colConfig })
    const convertId = generateObjectId()
    const step = { kind: 'field-type' as const, fieldId: field.fieldId, convertId, before, after: target }
    const opId = await writeConversion(field, target, convertId, 'CONVERT', opId =>
      recorder.record({ label: 'convertFieldType', opId, step }),
    )
    return { settled: awaitSettled(opId) }
  }

  /** Changes a field's name, flags or configuration, and its type when `uidt` is another one. */
  async function updateField(
    field: GridField,
    { uidt, ...changes }: FieldChanges & { uidt?: string },
    { noHistory = false } = {},
  ): Promise<{ settled: Promise<string | null> | null }> {
    if (uidt !== undefined && uidt !== field.uidt) {
      const { colConfig, ...others } = changes
      if (Object.keys(others).length) await updateField(field, others, { noHistory })
      const { settled } = await convertFieldType(store.getField(field.fieldId) ?? field, uidt, colConfig)
      return { settled }
    }
    const opId = await writeUpdate(field, changes, opId => {
      if (noHistory) return
      const keys = Object.keys(changes) as (keyof FieldChanges)[]
      const before = Object.fromEntries(keys.map(key => [key, settingOf(field, key)]))
      const step = { kind: 'field-meta' as const, fieldId: field.fieldId, before, after: changes }
      recorder.record({ label: 'updateField', opId, step })
    })
    return { settled: awaitSettled(opId) }
  }

  return {
    async addField(request: NewField): Promise<AddedField> {
      const { fields } = store.snapshot()
      if (fields.length >= MAX_FIELDS) {
        context.onLimitExceeded?.({ kind: 'fields', limit: MAX_FIELDS, current: fields.length })
        return { fieldId: '', settled: Promise.resolve(null), refused: 'fields' }
      }
      const { fieldId = generateObjectId(), uidt, colConfig } = request
      const names = fields.map(field => field.name)
      const name = isBlankFieldName(request.name)
        ? options.defaultFieldName?.(uidt, names) || uidt
        : request.name.trim()
      const config = colConfig && { colConfig }
      const field: GridField = { fieldId, tableId, name, uidt, ...config }
      const index = resolveInsertIndex(fields, request)
      const opId = newOpId()
      const sides = { before: 'absent', after: 'present' } as const
      const step = { kind: 'field' as const, fieldId, field, index: index ?? fields.length, ...sides }
      await path.write(
        {
          opId,
          step: 'field/create',
          patch: { kind: 'insertField', field, ...(index !== undefined && { index }) },
          request: {
            kind: 'field/create',
            body: { tableId, fieldId, name, uidt, opId, clientId, ...config },
          },
        },
        { localFieldId: fieldId },
        () => recorder.record({ label: 'addField', opId, step }),
      )
      return { fieldId, settled: awaitSettled(opId) }
    },

    updateField,
    convertFieldType,

    /** Why the type of a column can't change now. */
    typeChangeBlocked(field: GridField): 'readonly' | 'truncated' | 'offline' | undefined {
      if (isReadonlyField(field)) return 'readonly'
      if (store.snapshot().truncated) return 'truncated'
      return context.isConnected?.() === false ? 'offline' : undefined
    },

    async deleteField(field: GridField, index: number): Promise<void> {
      if (field.isPrimary) {
        console.warn('[grid] 主字段不可删除，已拒绝（服务端也会拒，40003）', field.fieldId)
        return
      }
      const { fieldId } = field
      const values = cellsOf(fieldId)
      const sides = { before: 'present', after: 'absent' } as const
      const step = { kind: 'field' as const, fieldId, field, index, ...sides, values }
      await writeDeletion(field, opId => recorder.record({ label: 'deleteField', opId, step }))
    },

    converted,
    restoreField,
    writeUpdate,
    writeConversion,
    writeDeletion,
  }
}

/** Both kinds of select fields share their options; nothing else outlives a change of type. */
function configAfter(field: GridField, targetUidt: string): FieldConfig | undefined {
  const isSelect = (uidt: string) => uidt === 'SINGLE_SELECT' || uidt === 'MULTI_SELECT'
  if (!isSelect(targetUidt)) return undefined
  return isSelect(field.uidt) ? (field.colConfig ?? { options: [] }) : { options: [] }
}
