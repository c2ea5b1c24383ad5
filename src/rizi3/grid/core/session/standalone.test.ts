import 'fake-indexeddb/auto'
import { afterEach, expect, test } from 'vitest'
import { configureGrid, type GridErrorReport } from '../runtime.ts'
import { handleGridMock } from '../server/standaloneServer.ts'
import { acquireGridSession, gridSessions } from './gridSessions.ts'
import { openGridTable } from './openGridTable.ts'

afterEach(() => gridSessions.clear())

async function open() {
  const table = acquireGridSession({ tableId: 'block', clientId: 'page' })
  await openGridTable(table)
  return table.session
}

test('a page without a server has a whole table of its own', async () => {
  const errors: GridErrorReport[] = []
  configureGrid({
    cacheKey: 'standalone',
    request: ({ url, data }) => handleGridMock(url, JSON.parse(JSON.stringify(data))),
    onError: report => errors.push(report),
  })
  const { store, actions, history, drafts, unsentCount } = await open()
  const untilSent = () => expect.poll(() => unsentCount()).toBe(0)
  const [{ fieldId: name }] = store.snapshot().fields

  // Its server names rows and columns itself, and tells of no changes.
  const row = await actions.addRow({ [name]: 'mine' })
  const column = await actions.addField({ name: 'Size', uidt: 'NUMBER' })
  await untilSent()
  const [rowId, size] = (await Promise.all([row.settled, column.settled])) as [string, string]
  await actions.updateCell({ rowId, fieldId: size, value: 12 })
  await actions.moveRow({ rowId, toIndex: 0 })
  await untilSent()
  await actions.deleteField(store.getField(size)!, store.snapshot().fields.length - 1)
  await untilSent()
  await history.undo()
  await expect.poll(() => store.snapshot().records[0]).toMatchObject({ [name]: 'mine', [size]: 12 })

  drafts.attach(() => true)
  await drafts.admit('operation', { kind: 'create', name: 'Plans' })
  await untilSent()
  const { allRecords } = store.snapshot()
  gridSessions.clear()
  const again = await open()
  expect(again.store.snapshot().allRecords).toEqual(allRecords)
  expect((await again.drafts.list()).map(view => view.name)).toEqual(['Grid view', 'Plans'])
  expect(errors).toEqual([])
})

test('a null among the columns, views and rows that a server gives hides no table', async () => {
  const errors: GridErrorReport[] = []
  configureGrid({
    cacheKey: 'nulls',
    request: async ({ url, data }) => {
      const answer = await handleGridMock(url, JSON.parse(JSON.stringify(data)))
      const withNull = ([name, value]: [string, unknown]) => [
        name,
        Array.isArray(value) ? [null, ...value] : value,
      ]
      return { ...answer, data: Object.fromEntries(Object.entries(answer.data ?? {}).map(withNull)) }
    },
    onError: report => errors.push(report),
  })
  const { store } = await open()
  expect(store.snapshot().fields).not.toHaveLength(0)
  expect(errors).toEqual([])
})
