import type { StorePatch } from '../model/patch.ts'

type Values = Readonly<Record<string, unknown>>

/** The patch with a row's new id wherever it names the row. */
export function remapPatchRowId(patch: StorePatch, from: string, to: string): StorePatch {
  const remap = (rowId: string) => (rowId === from ? to : rowId)
  switch (patch.kind) {
    case 'setCells':
    case 'moveRow':
      return patch.rowId === from ? { ...patch, rowId: to } : patch
    case 'insertRow':
      return patch.record.rowId === from ? { ...patch, record: { ...patch.record, rowId: to } } : patch
    case 'removeRows':
      return patch.rowIds.includes(from) ? { ...patch, rowIds: patch.rowIds.map(remap) } : patch
    case 'replaceRowId':
      return patch.from === from ? { ...patch, from: to } : patch
    case 'convertField':
      return from in patch.values ? { ...patch, values: renameKey(patch.values, from, to) } : patch
    case 'insertField':
      return patch.values && from in patch.values
        ? { ...patch, values: renameKey(patch.values, from, to) }
        : patch
    default:
      return patch
  }
}

/** The patch with a field's new id wherever it names the field. */
export function remapPatchFieldId(patch: StorePatch, from: string, to: string): StorePatch {
  switch (patch.kind) {
    case 'setCells':
      return from in patch.values ? { ...patch, values: renameKey(patch.values, from, to) } : patch
    case 'insertRow':
      return from in patch.record ? { ...patch, record: renameKey(patch.record, from, to) } : patch
    case 'insertField':
      return patch.field.fieldId === from ? { ...patch, field: { ...patch.field, fieldId: to } } : patch
    case 'removeField':
      return patch.fieldId === from ? { ...patch, fieldId: to } : patch
    case 'replaceFieldId': {
      if (patch.from !== from) return patch
      // A change of the field's name or settings leaves it the id that it has.
      const isInPlace = patch.to === from
      const field = patch.field && { ...patch.field, fieldId: to }
      return { ...patch, from: to, ...(isInPlace && { to, field }) }
    }
    case 'convertField': {
      const field = patch.field.fieldId === from ? { ...patch.field, fieldId: to } : patch.field
      return patch.fieldId === from ? { ...patch, fieldId: to, field } : patch
    }
    default:
      return patch
  }
}

/** Renames a member in its place. */
function renameKey<Record extends Values>(record: Record, from: string, to: string): Record {
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => [key === from ? to : key, value]),
  ) as Record
}
