import { expect, test } from 'vitest'
import { normalizeOp } from './realtimeOp.ts'

test('an event reads the same at the top of a message and inside its payload', () => {
  const event = { type: 'ROW_UPDATE', rowId: 'r', rev: 4, sortKey: 'k', changes: { f: 1 }, opId: 'op#2' }
  const op = {
    type: 'ROW_UPDATE',
    rowId: 'r',
    rev: 4,
    sortKey: 'k',
    changes: { f: 1, __sortKey: 'k' },
    opId: 'op',
  }
  expect(normalizeOp(event)).toEqual(op)
  expect(normalizeOp({ payload: event })).toEqual(op)
})

test.each([
  [
    'a sort key among the changes wins',
    { type: 'ROW_UPDATE', sortKey: 'a', changes: { __sortKey: 'b' } },
    'b',
  ],
  ['a deletion has no place', { type: 'ROW_DELETE', sortKey: 'a' }, undefined],
])('%s', (_name, raw, key) => expect(normalizeOp(raw)?.changes?.__sortKey).toBe(key))

test.each([
  ['field.converted', 'field.converted'],
  ['FIELD_CREATE', 'FIELD_CREATE'],
  ['row.update', 'ROW_UPDATE'],
  ['VIEW_CHANGE', 'VIEW_CHANGE'],
  ['comment.create', undefined],
])('the type %s is known as %s', (type, known) => expect(normalizeOp({ type })?.type).toBe(known))

test.each([[null], ['text'], [[1]], [{}]])('%j is no event', raw => expect(normalizeOp(raw)).toBeNull())
