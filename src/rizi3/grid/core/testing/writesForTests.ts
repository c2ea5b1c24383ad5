/*
 * Turns an operation id and a few ids or values into a journal write, with fixed table, view and
 * client ids so that a test names only what differs. The builders go through `write`, which takes
 * the step from the request's kind and sets a patch that does nothing; `cells` alone puts a real
 * one in its place. The operation id lands on the write and, through `who`, in the request body,
 * so the two agree.
 */
import type { NewWrite } from '../journal/opJournal.ts'
import type { GridRequest } from '../model/request.ts'

/** Builders of writes to the table "t", for tests. */
export const who = (opId: string) => ({ opId, clientId: 'c' })

export const write = (opId: string, request: GridRequest): NewWrite => ({
  opId,
  step: request.kind,
  patch: { kind: 'noop' },
  request,
})
/**
 * The spread has to come first: the `setCells` patch after it replaces the noop one. Patch and
 * request share one `values` object.
 */
export const cells = (opId: string, rowId: string, values: Record<string, unknown>): NewWrite => ({
  ...write(opId, {
    kind: 'row/update-cells',
    body: { tableId: 't', changes: [{ rowId, values }], ...who(opId) },
  }),
  patch: { kind: 'setCells', rowId, values },
})
export const created = (opId: string, rowId: string, data = {}) =>
  write(opId, { kind: 'row/create', body: { tableId: 't', rowId, data, ...who(opId) } })
export const deleted = (opId: string, rowId: string) =>
  write(opId, { kind: 'row/delete', body: { tableId: 't', rowIds: [rowId], ...who(opId) } })
export const madeField = (opId: string, fieldId: string) =>
  write(opId, {
    kind: 'field/create',
    body: { tableId: 't', fieldId, name: '', uidt: 'NUMBER', ...who(opId) },
  })
export const renamedField = (opId: string, fieldId: string) =>
  write(opId, { kind: 'field/update', body: { fieldId, name: 'x', ...who(opId) } })
export const sorted = (opId: string, fieldId: string) =>
  write(opId, {
    kind: 'view/config',
    body: { viewId: 'v', updateMask: ['sorts'], sorts: [{ fieldId, direction: 'asc' }], ...who(opId) },
  })

export const removedField = (opId: string, fieldId: string) =>
  write(opId, { kind: 'field/delete', body: { fieldId, ...who(opId) } })
export const moved = (opId: string, rowId: string) =>
  write(opId, { kind: 'row/reorder', body: { tableId: 't', rowId, ...who(opId) } })
