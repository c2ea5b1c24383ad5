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
