import type { GridRequest } from '../model/request.ts'
import type { Cells } from '../model/row.ts'
import type { FullViewWrite, PartialViewWrite } from '../model/view.ts'

/** The request with a row's new id wherever it names the row; the same object when it doesn't. */
export function remapRequestRowId(request: GridRequest, from: string, to: string): GridRequest {
  if (!rowIdsOf(request).includes(from)) return request
  const renamed = (rowId: string) => (rowId === from ? to : rowId)
  const renamedIn = <Part extends { rowId: string }>(part: Part): Part => ({
    ...part,
    rowId: renamed(part.rowId),
  })
  switch (request.kind) {
    case 'row/create':
      return { ...request, body: renamedIn(request.body) }
    case 'row/update-cells':
      return { ...request, body: { ...request.body, changes: request.body.changes.map(renamedIn) } }
    case 'row/delete':
      return { ...request, body: { ...request.body, rowIds: request.body.rowIds.map(renamed) } }
    case 'row/reorder': {
      const { beforeRowId, afterRowId } = request.body
      const neighbours = {
        ...(beforeRowId !== undefined && { beforeRowId: renamed(beforeRowId) }),
        ...(afterRowId !== undefined && { afterRowId: renamed(afterRowId) }),
      }
      return { ...request, body: { ...renamedIn(request.body), ...neighbours } }
    }
    case 'field/convert':
      return { ...request, body: { ...request.body, cells: request.body.cells.map(renamedIn) } }
    default:
      return request
  }
}

/** Every row that the request names. */
export function rowIdsOf({ kind, body }: GridRequest): string[] {
  switch (kind) {
    case 'row/create':
      return [body.rowId]
    case 'row/update-cells':
      return body.changes.map(change => change.rowId)
    case 'row/delete':
      return [...body.rowIds]
    case 'row/reorder':
      return [body.rowId, body.beforeRowId, body.afterRowId].filter(rowId => rowId !== undefined)
    case 'field/convert':
      return body.cells.map(cell => cell.rowId)
    default:
      return []
  }
}

/** The request with a field's new id wherever it names the field; the same object when it doesn't. */
export function remapRequestFieldId(request: GridRequest, from: string, to: string): GridRequest {
  if (!fieldIdsOf(request).includes(from)) return request
  const rename = (fieldId: string) => (fieldId === from ? to : fieldId)
  const renameKey = (values: Cells): Cells =>
    Object.fromEntries(Object.entries(values).map(([key, value]) => [rename(key), value]))
  switch (request.kind) {
    case 'row/create':
      return { ...request, body: { ...request.body, data: renameKey(request.body.data) } }
    case 'row/update-cells': {
      const changes = request.body.changes.map(change => ({ ...change, values: renameKey(change.values) }))
      return { ...request, body: { ...request.body, changes } }
    }
    case 'field/create':
    case 'field/update':
    case 'field/delete':
    case 'field/convert':
    case 'field/restore':
      return { ...request, body: { ...request.body, fieldId: to } } as GridRequest
    case 'view/config':
      return { ...request, body: renameInView(request.body, rename) as PartialViewWrite }
    default:
      return request
  }
}

/** Every field that the request names. */
export function fieldIdsOf({ kind, body }: GridRequest): string[] {
  switch (kind) {
    case 'row/create':
      return Object.keys(body.data)
    case 'row/update-cells':
      return body.changes.flatMap(change => Object.keys(change.values))
    case 'field/create':
    case 'field/update':
    case 'field/delete':
    case 'field/convert':
    case 'field/restore':
      return [body.fieldId]
    case 'view/config':
      return fieldIdsOfViewWrite(body)
    default:
      return []
  }
}

export function fieldIdsOfViewWrite(write: PartialViewWrite | FullViewWrite): string[] {
  const found = new Set<string>()
  renameInView(write, fieldId => {
    found.add(fieldId)
    return fieldId
  })
  return [...found]
}

/** What a filter compares with, and the options of a manual order, may look like a field's id and are none. */
const NOT_FIELDS = new Set(['value', 'manualOrder'])

/** A copy with every field id of a view write or configuration renamed, at any depth. */
export function renameInView(part: unknown, rename: (fieldId: string) => string): unknown {
  if (Array.isArray(part)) return part.map(each => renameInView(each, rename))
  if (typeof part !== 'object' || part === null) return part
  return Object.fromEntries(
    Object.entries(part).map(([key, value]) => {
      if (key === 'fieldId') return [key, rename(value as string)]
      if (key === 'columnOrder') return [key, (value as string[]).map(rename)]
      return [key, NOT_FIELDS.has(key) ? value : renameInView(value, rename)]
    }),
  )
}
