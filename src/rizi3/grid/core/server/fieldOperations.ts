import { CODE, MAX_FIELDS } from '../model/contract.ts'
import type { FieldConfig, GridField, GridOption } from '../model/field.ts'
import { specOf } from '../model/fieldTypes.ts'
import { keepsId } from './ids.ts'
import {
  type Call,
  listOf,
  notFound,
  type Operations,
  type Outcome,
  recordOf,
  refuse,
  textOf,
} from './operation.ts'
import type { SchemaChange } from './serverState.ts'

export const fieldOperations: Operations = {
  'field/create': { by: 'tableId', writes: true, run: createField },
  'field/update': { by: 'fieldId', writes: true, run: updateField },
  'field/delete': { by: 'fieldId', writes: true, run: deleteField },
  'field/convert': { by: 'fieldId', writes: true, run: convertField },
  'field/restore': { by: 'fieldId', writes: true, run: restoreField },
}

function createField(call: Call): Outcome {
  const { table, body, newId } = call
  const uidt = textOf(body.uidt)
  if (!uidt) return refuse(CODE.badRequest, 'uidt required')
  if (table.fields.length >= MAX_FIELDS) return refuse(CODE.badRequest, 'too many fields')
  const asked = textOf(body.fieldId)
  const fieldId = asked && keepsId(call, asked) ? asked : newId('fld')
  const field: GridField = {
    fieldId,
    tableId: table.table.tableId,
    name: textOf(body.name) ?? 'Field',
    uidt,
    ...(typeof body.required === 'boolean' && { required: body.required }),
    ...configOf(call, uidt),
  }
  return changed('FIELD_CREATE', field, { kind: 'putField', field })
}

function updateField(call: Call): Outcome {
  const { body } = call
  const before = fieldOf(call)
  if (!before) return notFound('field')
  const uidt = textOf(body.uidt) ?? before.uidt
  const { colConfig, ...rest } = before
  const field: GridField = {
    ...rest,
    uidt,
    name: textOf(body.name) ?? before.name,
    ...(typeof body.required === 'boolean' && { required: body.required }),
    ...(uidt === before.uidt && colConfig && { colConfig }),
    ...configOf(call, uidt),
  }
  // Values of another type mean nothing under the new one; a conversion brings its own.
  const change: SchemaChange =
    uidt === before.uidt
      ? { kind: 'putField', field }
      : { kind: 'convertField', field, cells: everyRow(call, null) }
  return changed(uidt === before.uidt ? 'FIELD_UPDATE' : 'FIELD_CONVERT', field, change)
}

function deleteField(call: Call): Outcome {
  const field = fieldOf(call)
  if (!field) return notFound('field')
  if (field.isPrimary) {
    const code = call.manners.isStandalone ? CODE.badRequest : CODE.refused
    return refuse(code, 'primary field cannot be deleted')
  }
  const change: SchemaChange = { kind: 'deleteField', fieldId: field.fieldId }
  return { ...changed('FIELD_DELETE', field, change), data: null }
}

function convertField(call: Call): Outcome {
  const { table, body } = call
  const before = fieldOf(call)
  if (!before) return notFound('field')
  const uidt = textOf(body.targetUidt)
  if (!uidt || specOf(uidt).readonly) return refuse(CODE.badRequest, 'targetUidt required')
  const { colConfig, ...rest } = before
  const field: GridField = { ...rest, uidt, ...configOf(call, uidt) }
  const cells = listOf(body.cells)
    .map(recordOf)
    .filter(({ rowId }) => table.rows.has(String(rowId)))
    .map(({ rowId, value }) => [String(rowId), value ?? null])
  const change: SchemaChange = { kind: 'convertField', field, cells: Object.fromEntries(cells) }
  return { ...changed('FIELD_CONVERT', field, change), data: { field } }
}

/** Brings a deleted field back with its cells. That it is back already is success, too. */
function restoreField(call: Call): Outcome {
  const { table, body } = call
  const fieldId = String(body.fieldId)
  const field = fieldOf(call) ?? table.deletedFields.get(fieldId)?.field
  if (!field) return notFound('field')
  if (!table.deletedFields.has(fieldId)) return { data: field }
  return changed('FIELD_RESTORE', field, { kind: 'restoreField', fieldId })
}

function changed(type: string, field: GridField, change: SchemaChange) {
  return { data: field, events: [{ type, changes: { fieldId: field.fieldId }, change }] }
}

function fieldOf({ table, body }: Call): GridField | undefined {
  return table.fields.find(field => field.fieldId === body.fieldId)
}

function everyRow({ table }: Call, value: null) {
  return Object.fromEntries([...table.rows.keys()].map(rowId => [rowId, value]))
}

/** The configuration that a page sends for a type. Options get what they lack. */
function configOf({ body, newId }: Call, uidt: string): { colConfig?: FieldConfig } {
  if (typeof body.colConfig !== 'object' || body.colConfig === null) return {}
  const colConfig = recordOf(body.colConfig)
  if (specOf(uidt).input !== 'select') return { colConfig }
  const options = listOf(colConfig.options)
    .map(recordOf)
    .map(({ optionId, name, color, fontColor }): GridOption => {
      return {
        optionId: textOf(optionId) ?? newId('opt'),
        name: textOf(name) ?? '',
        color: textOf(color) ?? 'default',
        ...(typeof fontColor === 'string' && { fontColor }),
      }
    })
  return { colConfig: { ...colConfig, options } }
}
