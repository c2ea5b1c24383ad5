import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWorld, type Tab, type World } from '../testing/worldForTests.ts'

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

/** Lets the server answer without any time passing. */
async function answerAll(world: World) {
  for (let quiet = 0; quiet < 3; quiet++) {
    await world.settle()
    for (const message of world.deliverable()) {
      world.take(message).deliver()
      quiet = 0
    }
  }
}

test.each<[string, (world: World, tab: Tab) => Promise<unknown>]>([
  ['after a while', world => world.calmDown()],
  [
    'as soon as the server answers',
    (world, tab) => {
      world.join(tab)
      return answerAll(world)
    },
  ],
])('a view changed while the server is out of reach gets there %s', async (_when, recover) => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const { session } = ada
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
  await recover(world, ada)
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

test('a second tab shows what the first one types before the server has it', async () => {
  const world = createWorld()
  const first = await open(world, 'ada')
  const second = await open(world, 'ada')
  const name = fieldOf(first)
  const { rowId } = await first.session.actions.addRow({ [name]: 'A' })
  await world.settle()
  expect(rowsOf(second)).toEqual([{ rev: 0, [name]: 'A' }])
  await second.session.actions.updateCell({ rowId, fieldId: name, value: 'B' })
  await world.settle()
  expect(rowsOf(first)).toEqual([{ rev: 0, [name]: 'B' }])
  await world.calmDown()
  for (const tab of [first, second]) {
    expect(rowsOf(tab)).toEqual([{ rev: 2, [name]: 'B' }])
    expect(tab.session.store.pendingCount()).toBe(0)
  }
})

test('a refusal that nobody could tell of is told at the next visit, once', async () => {
  const world = createWorld()
  const before = await open(world, 'ada')
  const name = fieldOf(before)
  const { rowId } = await before.session.actions.addRow({ [name]: 'A' })
  const [entry] = await before.session.journal.listAll()
  await before.session.journal.settleTerminal([entry.opId], 'forbidden')
  world.kill(before)

  const after = await open(world, 'ada')
  const cells = [{ rowId, fieldId: name, value: 'A' }]
  expect(after.reports).toMatchObject([{ step: 'row/create', message: 'forbidden', detail: { cells } }])
  expect(rowsOf(after)).toEqual([])
  world.kill(after)
  expect((await open(world, 'ada')).reports).toEqual([])
})

test('an edit of a row that somebody else has deleted is told in words, with its value', async () => {
  const world = createWorld()
  const [ada, ben] = [await open(world, 'ada'), await open(world, 'ben')]
  const { rowId } = await ada.session.actions.addRow()
  await world.calmDown()
  world.drop(ben)
  await ada.session.actions.deleteRow(rowId)
  await world.calmDown()
  const cell = { rowId, fieldId: fieldOf(ben), value: 'too late' }
  await ben.session.actions.updateCell(cell)
  await world.calmDown()
  const detail = { cells: [cell], reason: 'TARGET_REMOVED' }
  expect(ben.reports).toMatchObject([{ message: 'common.operation.failed.label', detail }])
})

test('on a full device nothing that was typed vanishes from the other tab while the first one sends it', async () => {
  const world = createWorld()
  const first = await open(world, 'ada')
  const second = await open(world, 'ada')
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const name = fieldOf(first)
  const { actions } = first.session
  await actions.addRow({ [name]: 'A' })
  await actions.addField({ name: 'Town', uidt: 'SINGLE_LINE_TEXT' })
  await world.settle()
  const { store } = second.session
  const seen = new Set<string>()
  const look = () => {
    const { fields, allRecords } = store.snapshot()
    seen.add([...fields.map(field => field.name), ...allRecords.map(record => record[name])].join())
  }
  store.subscribe(look)
  look()
  await world.calmDown()
  expect([...seen]).toEqual(['Name,Town,A'])
  expect(store.pendingCount()).toBe(0)
})
