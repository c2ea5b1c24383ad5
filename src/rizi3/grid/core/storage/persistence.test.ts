import 'fake-indexeddb/auto'
import fc from 'fast-check'
import { openDB } from 'idb'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import { createIdbPersistence, createMemoryPersistence, type GridPersistence } from './persistence.ts'
import { GridQuotaExceededError } from './quotaError.ts'

let accounts = 0
const newAccount = () => `account-${++accounts}`
const row = (rowId: string, rev = 1): GridRow => ({ rowId, rev, data: { name: `${rowId}.${rev}` } })
const entry = (opId: string, seq: number, tableId = 't'): JournalEntry => ({
  opId,
  seq,
  tableId,
  step: 'row/delete',
  patch: null,
  request: { kind: 'row/delete', body: { tableId, rowIds: ['r'], opId, clientId: 'c' } },
  status: 'pending',
  attempts: 0,
  clientId: 'c',
  createdAt: 1,
})
const meta = (changes: Partial<GridTableMeta> = {}): GridTableMeta => ({
  tableId: 't',
  watermark: null,
  views: [],
  offlineCapable: true,
  fields: [],
  updatedAt: 1,
  ...changes,
})

const setRows = (storage: GridPersistence, ...rows: GridRow[]) =>
  storage.tableTransaction('t', () => ({ rows: new Map(rows.map(each => [each.rowId, each])), result: null }))
const setQueue = (storage: GridPersistence, ...ops: JournalEntry[]) =>
  storage.queueTransaction('t', 'counter', () => ({ ops, value: ops.length, result: null }))

/** The device has no room for the next commits. */
function fillDevice(commits: number) {
  const commit = vi.spyOn(IDBTransaction.prototype, 'commit')
  for (let at = 0; at < commits; at++) {
    commit.mockImplementationOnce(() => {
      throw new DOMException('No room', 'QuotaExceededError')
    })
  }
}
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

describe.each([
  ['durable', () => createIdbPersistence({ cacheKey: newAccount() })],
  ['memory', createMemoryPersistence],
])('%s storage', (_name, create) => {
  test('keeps the queue of each table in its order', async () => {
    const storage = create()
    await storage.ops.append(entry('b', 2))
    await storage.ops.append(entry('other', 1, 't2'))
    await storage.ops.append(entry('a', 1))
    expect((await storage.ops.listByTable('t')).map(each => each.opId)).toEqual(['a', 'b'])
  })

  test('writes nothing of a step that fails', async () => {
    const storage = create()
    await setQueue(storage, entry('a', 1))
    const failing = [
      [setQueue(storage, entry('a', 1), entry('b', 1)), 'Invalid queue transaction identity'],
      [setQueue(storage, entry('b', 0)), 'Invalid queue transaction identity'],
      [
        storage.queueTransaction('t', 'counter', (async () => ({ ops: [] })) as never),
        'Queue transaction reducer must return a synchronous result',
      ],
      [
        storage.tableTransaction('t', () => ({ meta: meta({ tableId: 'x' }), result: 0 })),
        'Table transaction identity mismatch',
      ],
    ] as const
    for (const [attempt, message] of failing) await expect(attempt).rejects.toThrow(message)
    expect(await storage.ops.listByTable('t')).toEqual([entry('a', 1)])
    expect(await storage.commandLog.get('t', 'counter')).toBe(1)
  })

  test('moves the only view configuration of old tables to the default view once that is known', async () => {
    const storage = create()
    await storage.meta.put(meta())
    const old = { tableId: 't', config: { sorts: [] } }
    await storage.viewConfig.put({ ...old, viewId: 'v' })
    expect(await storage.viewConfig.get('t', 'v')).toEqual({ ...old, viewId: 'v' })
    expect(await storage.viewConfig.get('t')).toBeUndefined()
    await storage.meta.put(
      meta({ defaultViewId: 'v', views: [{ viewId: 'v', tableId: 't', name: '', type: 'GRID' }] }),
    )
    expect(await storage.viewConfig.get('t')).toEqual({ ...old, viewId: 'v' })
  })

  test('merges row heights one by one', async () => {
    const storage = create()
    await storage.viewPreferences.patchView('t', 'v', { search: 'x', rowHeights: { a: 1, b: 2 } })
    await storage.viewPreferences.patchView('t', 'v', { rowHeights: { b: 3 } })
    await storage.viewPreferences.select('t', 'v')
    expect(await storage.viewPreferences.get('t')).toEqual({
      tableId: 't',
      selectedViewId: 'v',
      byView: { v: { search: 'x', rowHeights: { a: 1, b: 3 } } },
    })
  })
})

test('outlives the page and keeps accounts apart', async () => {
  const cacheKey = newAccount()
  await setRows(createIdbPersistence({ cacheKey }), row('a'))
  expect(await createIdbPersistence({ cacheKey }).rows.listByTable('t')).toEqual([row('a')])
  expect(await createIdbPersistence({ cacheKey: newAccount() }).rows.listByTable('t')).toEqual([])
})

test('stores thousands of rows at once, and leaves the page time for keys in between', async () => {
  const cacheKey = newAccount()
  const put = vi.spyOn(IDBObjectStore.prototype, 'put')
  let most = 0
  const tasks = setInterval(() => {
    most = Math.max(most, put.mock.calls.length)
    put.mockClear()
  })
  const rows = Array.from({ length: 3000 }, (_, at) => row(`r${at}`))
  await setRows(createIdbPersistence({ cacheKey }), ...rows)
  clearInterval(tasks)
  expect(most).toBeLessThan(1000)
  expect(await createIdbPersistence({ cacheKey }).rows.listByTable('t')).toHaveLength(3000)
})

test('an opId belongs to one table only', async () => {
  const storage = createIdbPersistence({ cacheKey: newAccount() })
  await storage.ops.append(entry('a', 1, 't2'))
  await expect(setQueue(storage, entry('a', 1))).rejects.toThrow('Queue operation belongs to another table')
  expect(await storage.ops.listByTable('t2')).toHaveLength(1)
})

test('a full device fails only the writes that find no room', async () => {
  const storage = createIdbPersistence({ cacheKey: newAccount() })
  await setRows(storage, row('a'))
  // The shared commit fails, then the first of the two on its own.
  fillDevice(2)
  const writes = await Promise.allSettled([setRows(storage, row('b')), setRows(storage, row('c'))])
  expect(writes.map(each => each.status)).toEqual(['rejected', 'fulfilled'])
  expect((writes[0] as PromiseRejectedResult).reason).toBeInstanceOf(GridQuotaExceededError)
  expect((await storage.rows.listByTable('t')).map(each => each.rowId)).toEqual(['a', 'c'])
})

test('an upgrade adds the missing stores and keeps every record', async () => {
  const cacheKey = newAccount()
  const old = await openDB(`orvik_grid_${cacheKey}`, 1, {
    upgrade: database => database.createObjectStore('rows', { keyPath: ['tableId', 'rowId'] }),
  })
  await old.put('rows', { tableId: 't', ...row('a') })
  old.close()
  const storage = createIdbPersistence({ cacheKey })
  await setQueue(storage, entry('x', 1))
  expect(await storage.rows.listByTable('t')).toEqual([row('a')])
})

test('gives way to a newer version and opens again', async () => {
  const cacheKey = newAccount()
  const storage = createIdbPersistence({ cacheKey })
  await setRows(storage, row('a'))
  indexedDB.deleteDatabase(`orvik_grid_${cacheKey}`)
  await expect.poll(() => storage.rows.listByTable('t')).toEqual([])
})

test('a page that is left ends its open transaction, keeps committed writes, and goes on when it is shown again', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const cacheKey = newAccount()
  const left = createIdbPersistence({ cacheKey })
  vi.unstubAllGlobals()
  const next = createIdbPersistence({ cacheKey })
  const leave = () => page.dispatchEvent(new Event('pagehide'))
  const comeBack = () => page.dispatchEvent(Object.assign(new Event('pageshow'), { persisted: true }))

  const { commit } = IDBTransaction.prototype
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(function (this: IDBTransaction) {
    commit.call(this)
    queueMicrotask(leave)
  })
  await setRows(left, row('committed'))
  expect(await next.rows.listByTable('t')).toEqual([row('committed')])
  comeBack()

  const leaveOnce = vi.fn().mockImplementationOnce(leave)
  const interrupted = left.tableTransaction('t', () => {
    leaveOnce()
    return { rows: new Map([['open', row('open')]]), result: null }
  })
  await expect.poll(() => leaveOnce.mock.calls.length).toBe(1)
  const whileAway = setRows(left, row('while away'))
  expect(await next.rows.listByTable('t')).toEqual([row('committed')])
  comeBack()
  await Promise.all([interrupted, whileAway])
  expect(await next.rows.listByTable('t')).toHaveLength(3)
})

test('fails when another page keeps the database blocked, and works once it is free', async () => {
  const cacheKey = newAccount()
  await setRows(createIdbPersistence({ cacheKey }), row('a'))
  const left = await openDB(`orvik_grid_${cacheKey}`)
  const open = left.transaction('meta', 'readwrite')
  let isLeftOpen = true
  const keepOpen = (async () => {
    while (isLeftOpen) await open.store.count()
  })()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const begin = vi.spyOn(IDBDatabase.prototype, 'transaction')
  const storage = createIdbPersistence({ cacheKey })
  const works = Promise.allSettled([storage.rows.listByTable('t'), setRows(storage, row('b'))])
  await vi.waitFor(() => expect(begin).toHaveBeenCalled())
  vi.advanceTimersByTime(10_000)
  const reason = new Error(`Waiting for orvik_grid_${cacheKey} took longer than 10000 ms`)
  expect(await works).toEqual([
    { status: 'rejected', reason },
    { status: 'rejected', reason },
  ])
  vi.useRealTimers()

  isLeftOpen = false
  await keepOpen
  expect(await storage.rows.listByTable('t')).toEqual([row('a')])
})

test('a hand-over moves everything of a table, once', async () => {
  const source = createIdbPersistence({ cacheKey: newAccount() })
  await setRows(source, row('b'), row('a'))
  await setQueue(source, entry('x', 3), entry('y', 4))
  await source.meta.put(meta())
  await source.viewConfig.put({ tableId: 't', viewId: 'v', config: {} })
  await source.viewPreferences.select('t', 'v')
  const snapshot = await source.readRecovery!('t')

  const account = newAccount()
  await createIdbPersistence({ cacheKey: account }).restoreRecovery!('t', snapshot)
  const target = createIdbPersistence({ cacheKey: account })
  await target.restoreRecovery!('t', snapshot)
  expect(await target.readRecovery!('t')).toEqual(snapshot)
  await expect(target.restoreRecovery!('t', { ...snapshot, rows: [] })).rejects.toThrow(
    'Grid recovery destination already contains data',
  )
})

test('two tabs and a full device: what a tab reads is what was committed', async () => {
  const key = fc.constantFrom('a', 'b', 'c', 'd')
  const step = fc.record({
    tab: fc.nat(2),
    key,
    remove: fc.boolean(),
    fails: fc.boolean(),
    waits: fc.boolean(),
  })
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 30, size: 'max' }), async steps => {
      const cacheKey = newAccount()
      const tabs = [0, 1, 2].map(() => createIdbPersistence({ cacheKey }))
      const expected = new Map<string, GridRow>()
      let rev = 0
      const writes: Promise<unknown>[] = []
      for (const { tab, key, remove, fails, waits } of steps) {
        if (fails) {
          await Promise.all(writes)
          fillDevice(1)
        }
        const next = row(key, ++rev)
        const write = tabs[tab].tableTransaction('t', ({ rows }) => {
          const known = [...rows.values()].map(each => each.rev).sort()
          return { rows: new Map([[key, remove ? null : next]]), result: known }
        })
        if (fails) {
          await expect(write).rejects.toThrow()
          continue
        }
        writes.push(write)
        if (!waits) await write
        else await Promise.all(writes)
        if (remove) expected.delete(key)
        else expected.set(key, next)
      }
      await Promise.all(writes)
      for (const tab of [...tabs, createIdbPersistence({ cacheKey })]) {
        const rows = await tab.rows.listByTable('t')
        expect(new Map(rows.map(each => [each.rowId, each]))).toEqual(expected)
      }
    }),
    randomRuns(50),
  )
})
