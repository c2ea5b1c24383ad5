import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RealtimeHandlers } from '../realtime/socketRealtime.ts'
import { configureGrid, type GridRuntime } from '../runtime.ts'
import { createGridServer, type GridServer } from '../server/gridServer.ts'
import { liveRows } from '../server/serverState.ts'
import { acquireGridSession, gridSessions, type HeldTable } from './gridSessions.ts'
import { openGridTable } from './openGridTable.ts'
import { createTableHandle } from './tableHandle.ts'

let server: GridServer
let account: string
let isReachable: boolean
let sockets: Map<string, RealtimeHandlers>
let runs = 0

beforeEach(() => {
  runs++
  account = accountOf('ada')
  isReachable = true
  sockets = new Map()
  server = createGridServer({
    onEvent: event => sockets.get(event.tableId)?.onOp(structuredClone(event)),
  })
  configureGrid(hooks)
})
afterEach(() => gridSessions.clear())

const hooks: GridRuntime = {
  get cacheKey() {
    return account
  },
  async request({ url, data }) {
    if (!isReachable) throw new Error('no connection')
    const actor = { userId: 'somebody', rightTo: () => 'edit' as const }
    return server.request({ url, body: JSON.parse(JSON.stringify(data)) }, actor)
  },
  createRealtime({ tableId }, handlers) {
    sockets.set(tableId, handlers)
    return { close: () => sockets.delete(tableId) }
  },
  readExternalQueue: undefined,
}

/** The same code with a memory of its own, over the same storage. */
async function openSecondWindow() {
  vi.resetModules()
  ;(await import('../runtime.ts')).configureGrid(hooks)
  return { ...(await import('./gridSessions.ts')), ...(await import('./openGridTable.ts')) }
}

const accountOf = (person: string) => `${person}-${runs}`

async function open(tableId = 'table', options: { wireTableId?(): string | undefined } = {}) {
  const table = acquireGridSession({ tableId, clientId: 'page', ...options })
  await openGridTable(table)
  return table
}

const texts = ({ session }: HeldTable) => {
  const { allRecords, fields } = session.store.snapshot()
  return allRecords.map(record => record[fields[0].fieldId])
}
const onServer = (tableId = 'table') => {
  const table = server.state.tables.get(tableId)!
  return liveRows(table).map(row => row.data[table.fields[0].fieldId])
}
const add = ({ session }: HeldTable, text: string) =>
  session.actions.addRow({ [session.store.snapshot().fields[0].fieldId]: text })
const untilSent = ({ session }: HeldTable) => expect.poll(() => session.unsentCount()).toBe(0)

test('what was typed offline survives the page, and another account never sees it', async () => {
  const first = await open()
  isReachable = false
  await add(first, 'typed offline')
  gridSessions.clear()

  account = accountOf('ben')
  const other = await open()
  expect(other.session).not.toBe(first.session)
  expect(other.session.store.snapshot().allRecords).toEqual([])

  account = accountOf('ada')
  expect(other.session.isActive()).toBe(false)
  const again = await open()
  expect(texts(again)).toEqual(['typed offline'])
  isReachable = true
  again.session.requestFlush()
  await expect.poll(() => onServer()).toEqual(['typed offline'])
})

test('what was typed before the account was known joins its queue', async () => {
  const known = account
  account = ''
  const early = await open()
  expect(early.session.persistence.durable).toBe(false)
  isReachable = false
  await add(early, 'early')

  account = known
  const table = await open()
  expect(table.session).not.toBe(early.session)
  await expect.poll(() => texts(table)).toEqual(['early'])
  // Whoever still shows the first session goes on typing.
  await add(early, 'later')
  await expect.poll(() => texts(table)).toEqual(['early', 'later'])
  isReachable = true
  await table.session.reconcile()
  await expect.poll(() => onServer()).toEqual(['early', 'later'])
  expect(await early.session.journal.listAll()).toEqual([])
})

test('a table that is taken away goes with its data, the others stay', async () => {
  const [taken, kept] = [await open('taken'), await open('kept')]
  await add(taken, 'secret')
  await add(kept, 'mine')
  await Promise.all([taken, kept].map(untilSent))
  sockets.get('kept')!.onRevoked!({ tableId: 'taken' })
  expect(kept.session.isActive()).toBe(true)

  sockets.get('taken')!.onRevoked!({ payload: { tableId: 'taken' } })
  expect(taken.session.isActive()).toBe(false)
  await gridSessions.waitForCleanup(taken.key, taken.session)
  expect(await taken.session.persistence.rows.listByTable('taken')).toEqual([])
  expect(await taken.session.getMeta()).toBeUndefined()
  expect(texts(kept)).toEqual(['mine'])
  await expect(taken.session.actions.addRow()).rejects.toThrow()
})

test('the native app uploads the queue and reports what became of it', async () => {
  const table = await open()
  const { session } = table
  vi.stubGlobal('navigator', { onLine: false })
  await add(table, 'uploaded')
  await add(table, 'failed')
  const { ops, blocked } = await session.handOffQueue()
  expect(blocked).toBe(false)
  expect(ops.map(({ kind, status }) => [kind, status])).toEqual([
    ['row/create', 'handedOff'],
    ['row/create', 'handedOff'],
  ])

  const { request } = ops[0]
  server.request(
    { url: '/note/auth/grid/row/create', body: request.body as unknown as Record<string, unknown> },
    { userId: 'somebody', rightTo: () => 'edit' },
  )
  vi.unstubAllGlobals()
  await session.settleExternal([
    { opId: ops[0].opId, outcome: 'success' },
    { opId: ops[1].opId, outcome: 'failed' },
  ])
  await expect.poll(() => onServer()).toEqual(['uploaded', 'failed'])
  await untilSent(table)
  expect(texts(table)).toEqual(['uploaded', 'failed'])
  expect(await session.journal.listAll()).toEqual([])
})

test('a table that the server does not know yet can be used, and keeps its writes', async () => {
  const table = await open('local', { wireTableId: () => undefined })
  expect(table.session.store.snapshot().fields).toHaveLength(1)
  const { rowId } = await add(table, 'first')
  expect(await table.session.handOffQueue()).toEqual({ ops: [], blocked: 'provisional' })
  const handle = createTableHandle('local', table.session, { wireTableId: () => undefined })
  expect(Object.values(handle.rowValues(rowId)!)).toEqual(['first'])
  await expect(handle.loadRowHistory(rowId)).rejects.toThrow('provisional')
})

test('a table that was begun here moves to the one that the server makes', async () => {
  let serverId: string | undefined
  const table = await open('begun', { wireTableId: () => serverId })
  const { session } = table
  await add(table, 'first')
  await session.actions.addField({ name: 'Notes', uidt: 'LONG_TEXT' })
  const [{ fieldId: anchorFieldId }] = session.store.snapshot().fields
  await session.actions.addField({ name: 'Size', uidt: 'NUMBER', anchorFieldId, position: 'right' })
  const secondWindow = await openSecondWindow()
  const second = secondWindow.acquireGridSession({
    tableId: 'begun',
    clientId: 'two',
    wireTableId: () => serverId,
  })
  await secondWindow.openGridTable(second)

  isReachable = false
  serverId = 'made-by-server'
  expect(await session.reconcile()).toMatchObject({ error: 'promote-failed' })
  isReachable = true
  await session.reconcile()
  await untilSent(table)
  expect(onServer(serverId)).toEqual(['first'])
  expect(texts(table)).toEqual(['first'])
  await second.session.reconcile()
  expect(texts(second)).toEqual(['first'])
  const { fields, views } = server.state.tables.get(serverId)!
  const inOrder = [...views[0].columns].sort((a, b) => a.order! - b.order!)
  const names = inOrder.map(column => fields.find(field => field.fieldId === column.fieldId)?.name)
  expect(names).toEqual(['Name', 'Size', 'Notes'])
  secondWindow.gridSessions.clear()
})

test('views can be managed at once where nothing is kept for later', async () => {
  account = ''
  const { session } = await open()
  const { actions, views, getMeta } = session
  const names = async () => (await getMeta())!.views.map(view => view.name)
  const [standard] = (await getMeta())!.views
  const made = await actions.manageView({ kind: 'create', name: 'Mine' })
  await actions.manageView({ kind: 'rename', viewId: made!.viewId, name: 'Ours' })
  const copy = await actions.manageView({ kind: 'duplicate', viewId: made!.viewId, name: 'Copy' })
  await actions.manageView({ kind: 'delete', viewId: made!.viewId })
  expect(await names()).toEqual([standard.name, 'Copy'])
  expect(await views.open(copy!.viewId)).toMatchObject({ viewId: copy!.viewId })

  const refusal = (command: Parameters<typeof actions.manageView>[0]) =>
    actions.manageView(command).catch(error => error.reason)
  expect(await refusal({ kind: 'delete', viewId: standard.viewId })).toBe('defaultView')
  expect(await refusal({ kind: 'rename', viewId: made!.viewId, name: 'Gone' })).toBe('missing')
  expect(await refusal({ kind: 'create', name: ' ' })).toBe('invalidName')
  vi.stubGlobal('navigator', { onLine: false })
  expect(await refusal({ kind: 'create', name: 'Offline' })).toBe('offline')
  vi.unstubAllGlobals()
})

test('a session stands still while the host takes its writes over', async () => {
  const table = await open()
  const { session } = table
  await untilSent(table)
  const unfinished = session.freezeForRecovery(() => false)
  await expect(unfinished.ready).rejects.toThrow('Unfinished Grid cell edit')
  unfinished.resume()

  const stored = add(table, 'last words')
  const freeze = session.freezeForRecovery()
  await freeze.ready
  await stored
  expect(await session.unsentCount()).toBe(1)
  freeze.resume()
  await expect.poll(() => onServer()).toEqual(['last words'])

  const handOver = session.freezeForRecovery()
  await expect(add(table, 'too late')).rejects.toThrow('DATABASE_SUSPENDED')
  await handOver.ready
  handOver.resume()
  await add(table, 'afterwards')
  await expect.poll(() => onServer()).toEqual(['last words', 'afterwards'])
})

test('a preview shows fixed rows, in memory only', async () => {
  const preview = acquireGridSession({ tableId: 'table', clientId: 'preview', isolated: true })
  const fields = [{ fieldId: 'f', tableId: 'table', name: 'Name', uidt: 'SINGLE_LINE_TEXT', isPrimary: true }]
  const rows = ['a', 'b'].map(f => ({ rowId: f, rev: 1, data: { f } }))
  await preview.session.setPresetData(fields, rows)
  expect(texts(preview)).toEqual(['a', 'b'])
  const { session } = await open()
  await expect(session.setPresetData(fields, rows)).rejects.toThrow('private memory session')
})
