import { expect, test, vi } from 'vitest'
import { type GridInEvent, GRID_IN_EVENTS as IN } from './gridCommands.ts'
import { dispatchInboundGridCommand, onGridCommand } from './gridEvents.ts'

test.each<[GridInEvent, sent: object, heard: object]>([
  [IN.fieldUpdate, { name: 'Due', uidt: null, colConfig: { options: null } }, { name: 'Due', colConfig: {} }],
  [IN.attachmentDelete, { fileId: 'a', attachments: null }, { fileId: 'a' }],
  [
    IN.tableAction,
    {
      name: null,
      changes: { filter: null, sorts: null, columns: [{ fieldId: 'a', show: true, width: null }] },
    },
    { changes: { filter: null, sorts: null, columns: [{ fieldId: 'a', show: true }] } },
  ],
  [IN.valueCommit, { value: null }, { value: null }],
  [IN.valueCommit, { value: [{ optionId: null, name: 'New' }] }, { value: [{ name: 'New' }] }],
  [
    IN.rowCommit,
    { rowId: null, direction: null, changes: { a: null } },
    { rowId: null, changes: { a: null } },
  ],
  [
    IN.queueSettle,
    { results: [{ opId: '1', code: null, data: { cells: { a: null } } }] },
    { results: [{ opId: '1', data: { cells: { a: null } } }] },
  ],
])('%s: null means left out, but for cells and views: %j', (name, sent, heard) => {
  const listener = vi.fn()
  const end = onGridCommand(name, listener)
  dispatchInboundGridCommand(name, sent)
  dispatchInboundGridCommand(name, JSON.stringify(sent))
  end()
  expect(listener.mock.calls).toEqual([[heard], [heard]])
})
