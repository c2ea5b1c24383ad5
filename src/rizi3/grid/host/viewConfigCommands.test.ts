import { afterEach, expect, test, vi } from 'vitest'
import type { ViewQuery } from '../core/index.ts'
import { GRID_IN_EVENTS } from './gridCommands.ts'
import { dispatchInboundGridCommand } from './gridEvents.ts'
import { bindViewConfigCommands } from './viewConfigCommands.ts'

const { filterChange, sortChange, groupChange } = GRID_IN_EVENTS
const endings: (() => void)[] = []
afterEach(() => {
  for (const end of endings.splice(0)) end()
  vi.restoreAllMocks()
})

function mountTable(tableId: string, isReadonly = false) {
  const table = { query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } as ViewQuery }
  endings.push(
    bindViewConfigCommands({
      tableId,
      wireTableId: () => `server-${tableId}`,
      current: () => table.query,
      apply: query => Object.assign(table, { query }),
      isReadonly: () => isReadonly,
    }),
  )
  return table
}

test('a command changes only the table that it names, by either of its ids', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const [first, second, third] = [mountTable('a'), mountTable('b'), mountTable('c', true)]
  const sorts = [{ fieldId: 'due', direction: 'desc' }]
  for (const tableId of ['server-b', 'c']) dispatchInboundGridCommand(sortChange, { tableId, value: sorts })
  const before = structuredClone(first.query)
  dispatchInboundGridCommand(sortChange, { value: sorts })
  expect([first.query, second.query, third.query]).toEqual([before, { sorts }, before])
  expect(warn.mock.calls.join()).toContain('当前挂载 3 张表')
})

test.each([
  [
    filterChange,
    { fieldId: 'a', operator: 'eq', value: 1 },
    { filter: { fieldId: 'a', operator: 'eq', value: 1 } },
  ],
  [filterChange, undefined, { filter: null }],
  [filterChange, { conjunction: 'and', conditions: [{ nonsense: 1 }] }, {}],
  [sortChange, 'nothing', { sorts: [] }],
  [sortChange, [{ fieldId: 5 }], {}],
  [groupChange, { fieldId: 'a', direction: 'desc' }, { groups: [{ fieldId: 'a', direction: 'desc' }] }],
  [groupChange, { fieldId: 'a', direction: null }, { groups: [{ fieldId: 'a', direction: 'asc' }] }],
  [groupChange, undefined, { groups: [] }],
])('%s with %j', (command, value, change) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const table = mountTable('a')
  const before = table.query
  dispatchInboundGridCommand(command, { tableId: 'a', value })
  expect(table.query).toEqual({ ...before, ...change })
})
