import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { GRID_API, type GridOperation } from '../model/contract.ts'
import { liveRows } from '../server/serverState.ts'
import { createWorld, type Tab, type World } from '../testing/worldForTests.ts'
import type { WireOp } from './wireOp.ts'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

async function open(world: World, options?: Parameters<World['openTab']>[1]): Promise<Tab> {
  const tab = world.openTab('ada', options)
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  return tab
}

const nameOf = ({ session }: Tab) => session.store.snapshot().fields[0].fieldId
const write = (tab: Tab, rowId: string, value: string) =>
  tab.session.actions.updateCell({ rowId, fieldId: nameOf(tab), value })
const onServer = ({ server }: World) =>
  liveRows(server.state.tables.get('table')!).flatMap(row => Object.values(row.data))

function upload({ server }: World, ops: readonly WireOp[]) {
  for (const { kind, params } of ops) {
    const url = GRID_API[kind as GridOperation]
    server.request({ url, body: params }, { userId: 'ada', rightTo: () => 'edit' })
  }
  return ops.map(({ opId }) => ({ opId, outcome: 'success' as const }))
}

async function letAppUpload(world: World, { session }: Tab) {
  const { ops } = await session.handOffQueue()
  await session.settleExternal(upload(world, ops))
  await world.calmDown()
}

async function passOn(world: World, how: 'deliver' | 'lose') {
  await world.settle()
  for (const message of world.deliverable()) world.take(message)[how]!()
  await world.settle()
}

/** A new row and its first cell leave as one request, whose answer is lost. */
async function sendRowUnanswered(world: World, tab: Tab) {
  world.drop(tab)
  await tab.session.actions.batch('add', async actions => {
    const { rowId } = await actions.addRow()
    await actions.updateCell({ rowId, fieldId: nameOf(tab), value: 'once' })
  })
  await passOn(world, 'deliver')
  await passOn(world, 'lose')
}
const rowCount = ({ server }: World) => liveRows(server.state.tables.get('table')!).length

test('an older edit that stays here never overwrites a newer one that the app uploads', async () => {
  const world = createWorld()
  const tab = await open(world)
  const { rowId } = await tab.session.actions.addRow()
  await world.calmDown()
  await write(tab, rowId, 'old')
  await passOn(world, 'lose')
  await write(tab, rowId, 'new')
  await letAppUpload(world, tab)
  expect(onServer(world)).toEqual(['new'])
})

test('the app does not upload what may have left in another request', async () => {
  const world = createWorld()
  const tab = await open(world)
  await sendRowUnanswered(world, tab)
  await letAppUpload(world, tab)
  expect([rowCount(world), onServer(world)]).toEqual([1, ['once']])
})

test('what the app was given is sent in no other form at the next visit', async () => {
  const world = createWorld()
  let isOnline = true
  const before = await open(world, { isOnline: () => isOnline })
  isOnline = false
  const { rowId } = await before.session.actions.addRow()
  const { ops } = await before.session.handOffQueue()
  await write(before, rowId, 'once')
  world.kill(before)

  const after = world.openTab('ada')
  await after.session.openFromCache()
  upload(world, ops)
  after.session.requestFlush()
  await world.calmDown()
  expect([rowCount(world), onServer(world)]).toEqual([1, ['once']])
})

test('a refused write that only the app remembers is not sent again', async () => {
  const world = createWorld()
  const tab = await open(world)
  const body = { tableId: 'table', rowId: 'r', data: {}, opId: 'refused', clientId: 'gone' }
  world.kill(tab)
  await open(world, {
    readExternalQueue: () => [{ opId: 'refused', status: 'blocked', request: { kind: 'row/create', body } }],
  })
  expect(rowCount(world)).toBe(0)
})

test('writes that move to another key of the table keep the form in which they may have left', async () => {
  const world = createWorld()
  const before = await open(world)
  await sendRowUnanswered(world, before)
  world.kill(before)

  const after = world.openTab('ada', { tableId: 'block', wireTableId: () => 'table' })
  await after.session.adoptFrom('table')
  await after.session.openFromCache()
  world.join(after)
  await world.calmDown()
  expect([rowCount(world), onServer(world)]).toEqual([1, ['once']])
  expect(await after.session.journal.listAll()).toEqual([])
})

test('the app is told the server’s name of the table', async () => {
  const world = createWorld()
  let isOnline = true
  const tab = await open(world, { tableId: 'block', wireTableId: () => 'table', isOnline: () => isOnline })
  isOnline = false
  await tab.session.actions.addRow({ [nameOf(tab)]: 'uploaded' })
  await letAppUpload(world, tab)
  expect(onServer(world)).toEqual(['uploaded'])
})

test('the host hears of what another tab queues and sends, and of views changed offline', async () => {
  const world = createWorld()
  let isOnline = true
  const onQueueChange = vi.fn()
  const reported = async () => {
    await world.settle()
    vi.advanceTimersByTime(100)
    await world.settle()
    return onQueueChange.mock.lastCall![0]
  }
  const { session } = await open(world, { onQueueChange, isOnline: () => isOnline })
  const other = await open(world)
  isOnline = false
  await other.session.actions.addRow()
  expect(await reported()).toMatchObject({ pending: 1 })
  await world.calmDown()
  expect(await reported()).toMatchObject({ pending: 0 })

  world.kill(other)
  session.drafts.attach(() => true)
  await session.drafts.admit('op', { kind: 'create', name: 'Mine' })
  const viewState = await session.drafts.exportState()
  expect(await reported()).toMatchObject({ pending: 1, ops: [{ kind: 'view/create', viewState }] })
})
