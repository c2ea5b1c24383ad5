import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWorld, type Tab, type World } from './worldForTests.ts'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

async function open(world: World, person: string): Promise<Tab> {
  const tab = world.openTab(person)
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  return tab
}

test('a view changed while the server is out of reach gets there by itself', async () => {
  const world = createWorld()
  const { session } = await open(world, 'ada')
  session.drafts.attach(() => true)
  const target = { viewId: session.store.snapshot().viewId! }
  const opened = session.drafts.get(target, true)
  await world.calmDown()
  await opened
  const columns = [{ fieldId: session.store.snapshot().fields[0].fieldId, width: 90 }]
  await session.drafts.admit('op', { kind: 'saveConfig', target, changes: { columns } })
  for (let losses = 0; losses < 3; losses++) {
    await world.settle()
    for (const message of world.deliverable()) world.take(message).lose?.()
    vi.advanceTimersByTime(5000)
  }
  await world.calmDown()
  expect(world.server.state.tables.get('table')!.views[0].columns).toMatchObject(columns)
})

const rowsOf = ({ session }: Tab) =>
  session.store.snapshot().allRecords.map(({ rowId: _, rev, sortKey: _key, ...cells }) => ({ rev, ...cells }))
const fieldOf = ({ session }: Tab) => session.store.snapshot().fields[0].fieldId

test('two people see what each of them does', async () => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const ben = await open(world, 'ben')
  const name = fieldOf(ada)
  const added = ada.session.actions.addRow({ [name]: 'A' })
  await world.calmDown()
  const { rowId, settled } = await added
  expect(await settled).toBe(rowId)
  expect(rowsOf(ben)).toEqual([{ rev: 1, [name]: 'A' }])
  await ben.session.actions.updateCell({ rowId, fieldId: name, value: 'B' })
  expect(rowsOf(ben)).toEqual([{ rev: 1, [name]: 'B' }])
  await world.calmDown()
  expect(rowsOf(ada)).toEqual([{ rev: 2, [name]: 'B' }])
  expect(await ben.session.unsentCount()).toBe(0)
  expect([...ada.reports, ...ben.reports]).toEqual([])
})
