/*
 * Tests the view catalog with in-memory storage, a real journal and a plain object as the server.
 * Saves go into the journal as `view/config` entries and stay there until `send` plays the
 * server's part. The tests can therefore choose the order of local saves, server answers and list
 * updates, and then check what the catalog shows, queues and reports as events. `setUp` builds
 * everything anew for each test, and options given to it replace its defaults.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createOpJournal } from '../journal/opJournal.ts'
import type { GridView, PartialViewWrite, SharedViewConfig, ViewQuery } from '../model/view.ts'
import { createMemoryPersistence } from '../storage/persistence.ts'
import { createGridStore } from '../store/gridStore.ts'
import { createViewCatalog, type ViewCatalogOptions, type ViewEvent } from './viewCatalog.ts'

const view = (viewId: string, name = viewId): GridView => ({ viewId, tableId: 't', name, type: 'GRID' })
const sortedBy = (fieldId: string): ViewQuery => ({ sorts: [{ fieldId, direction: 'asc' }] })
const groupedBy = (fieldId: string): ViewQuery => ({ groups: [{ fieldId, direction: 'asc' }] })
const columns = [{ fieldId: 'a', order: 0, width: 90 }]

beforeEach(() => {
  // Only `Date` is faked, so promises and real timers go on working. The returned function runs
  // after each test and brings the clock back.
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

/** A catalog whose server answers with what `server` holds. */
async function setUp(options: Partial<ViewCatalogOptions> = {}) {
  const persistence = createMemoryPersistence()
  const journal = createOpJournal({ persistence, tableId: 't', clientId: 'c' })
  const store = createGridStore('t')
  const fields = ['a', 'b'].map(fieldId => ({
    fieldId,
    tableId: 't',
    name: fieldId,
    uidt: 'SINGLE_LINE_TEXT',
  }))
  store.setBase({
    kind: 'setFields',
    fields: [...fields, { ...fields[0], fieldId: 'by', uidt: 'CREATED_BY' }],
  })
  // Read anew at each call, so a test changes the server by assigning to `configs` or `views`.
  const server = {
    configs: { v: { config: sortedBy('a'), columns } } as Record<string, SharedViewConfig>,
    views: [view('v'), view('w')],
  }
  // Has to be stored before the catalog is used, because `updateMetadata` spreads the existing
  // record.
  await persistence.meta.put({
    tableId: 't',
    watermark: null,
    views: server.views,
    defaultViewId: 'v',
    offlineCapable: true,
    fields: [],
    updatedAt: 0,
  })
  // Numbers the writes that come without an id, so that tests can expect `write 1`, `write 2` and
  // so on.
  let writes = 0
  const catalog = createViewCatalog({
    persistence,
    tableId: 't',
    journal,
    store,
    isActive: () => true,
    read: async viewId => server.configs[viewId] ?? null,
    readMetadata: async () => ({ views: server.views }),
    updateMetadata: async metadata => {
      await persistence.meta.put({ ...(await persistence.meta.get('t'))!, ...metadata })
    },
    actions: {
      // Queues the write and does nothing else, which leaves its way to the server to `send`.
      async saveViewConfig(write, opId = `write ${++writes}`) {
        const body: PartialViewWrite = { ...write, opId, clientId: 'c' }
        await journal.append({
          opId,
          step: 'view/config',
          patch: { kind: 'noop' },
          request: { kind: 'view/config', body },
        })
      },
    },
    ...options,
  })
  const events: ViewEvent[] = []
  catalog.subscribe(event => events.push(event))
  const queue = async () => (await journal.listAll()).map(({ request }) => request.body as PartialViewWrite)
  /** The server takes every write that waits. */
  async function send() {
    for (const write of await queue()) {
      // Acknowledged first and then settled, so the catalog knows of the accepted write before it
      // leaves the journal.
      await catalog.acknowledge(write)
      await journal.settleSuccess([write.opId])
    }
  }
  const names = async () => (await persistence.meta.get('t'))!.views.map(each => each.name)
  return { catalog, persistence, server, events, queue, send, names }
}

test('a view opens from this device, offline too, with everything that was saved here', async () => {
  const onTrace = vi.fn()
  const { catalog, server, send } = await setUp({ onTrace })
  expect((await catalog.prepare('v'))?.config.sorts).toEqual(sortedBy('a').sorts)
  // From here on the server has no configuration to give, so what is shown must come from this
  // device.
  server.configs = {}
  await catalog.saveQuery('v', sortedBy('a'), sortedBy('b'))
  await catalog.saveColumns(
    'v',
    [{ fieldId: 'b', show: false }],
    [...columns, { fieldId: 'b', show: false }],
    sortedBy('b'),
  )
  const saved = { config: sortedBy('b'), columns: [...columns, { fieldId: 'b', show: false }] }
  // The field `by` is missing in the saved columns and is appended behind them.
  const shown = { ...saved, columns: [...saved.columns, { fieldId: 'by' }] }
  // Before sending, the shared copy still has the old sort by `a`; afterwards it equals what was
  // saved.
  expect(await catalog.prepare('v')).toMatchObject({ ...shown, shared: { config: sortedBy('a') } })
  await send()
  expect(await catalog.prepare('v')).toMatchObject({ ...shown, shared: saved })
  expect(await catalog.prepare('x')).toBeUndefined()
  const sources = onTrace.mock.calls.map(([, { source, available }]) => [source, available])
  // The first opening asks the server, the next two are met from the cache, and the unknown view
  // `x` is asked for in vain.
  expect(sources).toEqual([
    ['remote', true],
    ['cache', undefined],
    ['cache', undefined],
    ['remote', false],
  ])
})

test('a configuration saved before the server could be asked is brought to it once, and changes nothing else there', async () => {
  const { catalog, queue, server } = await setUp()
  const filter = { fieldId: 'a', operator: 'notEmpty' }
  const theirs = { config: { ...sortedBy('a'), filter }, columns }
  // The save happens while the server's configuration is unknown; `theirs` only appears
  // afterwards.
  server.configs = {}
  await catalog.saveQuery('v', {}, sortedBy('b'))
  const [first] = await queue()
  server.configs = { v: theirs }
  // The sort saved here wins, while the filter that was only set on the server is kept.
  expect((await catalog.open('v'))?.config).toEqual({ ...sortedBy('b'), filter })
  await catalog.open('v')
  // Opening twice adds a single write, equal to the first but for its id, so it carries the sort
  // and not the server's filter.
  expect((await queue()).slice(1)).toEqual([{ ...first, opId: 'write 2' }])
})

test('a grouping that the server cannot form stays on this device until it can', async () => {
  const { catalog, queue } = await setUp()
  await catalog.open('v')
  // `by` is a `CREATED_BY` field. Grouping by it is shown here but never queued, and the barrier
  // reports the view as unsaved.
  await catalog.saveQuery('v', {}, groupedBy('by'))
  expect(await queue()).toEqual([])
  expect((await catalog.open('v'))?.config.groups).toEqual(groupedBy('by').groups)
  expect(await catalog.barrier('v')).toBe(false)
})

test('a refused setting keeps a view from counting as saved until a later write of it is accepted', async () => {
  const { catalog, persistence, send, queue } = await setUp()
  await catalog.open('v')
  const refused: PartialViewWrite = {
    viewId: 'v',
    opId: 'x',
    clientId: 'c',
    updateMask: ['columns'],
    columns: [],
  }
  await catalog.reject(refused)
  // Adds a refused column width and a refused sort by hand, next to what `reject` has noted for
  // the columns.
  await persistence.viewConfig.update('t', 'v', record => ({
    ...record!,
    failedSettings: [...record!.failedSettings!, '["columns","a","width"]', 'sorts'],
  }))
  expect(await catalog.barrier('v')).toBe(false)
  // Accepting the columns write isn't enough, as the sort is still marked as refused. The later
  // sort write that `send` has accepted clears the last mark.
  await catalog.acknowledge(refused)
  expect(await catalog.barrier('v')).toBe(false)
  await catalog.saveQuery('v', sortedBy('a'), sortedBy('b'))
  await send()
  expect(await queue()).toEqual([])
  expect(await catalog.barrier('v')).toBe(true)
})

test('an answer that a newer write has overtaken does not bring the old configuration back', async () => {
  let answer = (_shared: SharedViewConfig) => {}
  const read = () =>
    new Promise<SharedViewConfig>(resolve => {
      // Keeps the resolver, so the test decides when the server's answer to the latest read
      // arrives.
      answer = resolve
    })
  const { catalog, send } = await setUp({ read })
  const old = { config: sortedBy('a'), columns }
  const first = catalog.refresh('v')
  answer(old)
  await first
  // This read starts before the save but is answered after the save has been accepted, so its
  // answer is out of date and gives null.
  const late = catalog.refresh('v')
  await catalog.saveQuery('v', sortedBy('a'), sortedBy('b'))
  await send()
  answer(old)
  expect(await late).toBeNull()
  expect((await catalog.open('v', false, false))?.config.sorts).toEqual(sortedBy('b').sorts)
})

test("a write under the host's own id is queued once", async () => {
  const { catalog, queue, persistence } = await setUp()
  const write: PartialViewWrite = {
    viewId: 'v',
    opId: 'host',
    clientId: 'c',
    updateMask: ['sorts'],
    sorts: [],
  }
  // Both calls start before either has finished, so the second can't rely on a completed first one
  // to find the duplicate.
  await Promise.all([catalog.saveExternal(write, 'host'), catalog.saveExternal(write, 'host')])
  expect(await queue()).toEqual([write])
  expect(await persistence.commandLog.get('t', 'receipt:host')).toEqual({ status: 'pending' })
  // The third argument is a condition: when it gives false, the write is rejected.
  await expect(catalog.saveExternal(write, 'other', () => false)).rejects.toThrow('view-unavailable')
})

test('a view that others deleted goes with its writes; an empty list says nothing', async () => {
  const onDiscard = vi.fn()
  const { catalog, server, events, queue, names } = await setUp({ onDiscard })
  await catalog.open('w')
  await catalog.saveQuery('w', {}, sortedBy('a'))
  // An empty list would otherwise delete every view along with its waiting writes.
  await catalog.reconcileMetadata({ views: [] })
  expect(catalog.isDeleted('w')).toBe(false)
  server.views = [view('v')]
  await catalog.refreshMetadata()
  expect(catalog.isDeleted('w')).toBe(true)
  // The unsent write to `w` leaves the journal, and its id is reported once through `onDiscard`.
  expect(await queue()).toEqual([])
  expect(onDiscard).toHaveBeenCalledExactlyOnceWith(['write 1'])
  expect(events).toEqual([
    { viewId: 'w', action: 'delete' },
    { viewId: '', action: 'list' },
  ])
  expect(await catalog.open('w')).toBeUndefined()
  // A list that has `w` again doesn't revive it: the deletion stands.
  server.views = [view('v'), view('w')]
  await catalog.refreshMetadata()
  expect(await names()).toEqual(['v'])
})

test('a view that another tab has made stays, though a list from before it lacks it', async () => {
  const { catalog, persistence, server, names } = await setUp()
  const before = { views: server.views }
  // Assigns a new array, so that `before` keeps the old list without the new view.
  server.views = [...server.views, view('new')]
  // Written straight to storage, past the catalog, as another tab would do it.
  await persistence.meta.put({ ...(await persistence.meta.get('t'))!, views: server.views })
  await catalog.reconcileMetadata(before)
  expect(catalog.isDeleted('new')).toBe(false)
  expect(await names()).toEqual(['v', 'w', 'new'])
})

test('what this page did to the views stands until the server shows it, or something newer', async () => {
  const { catalog, server, names, events } = await setUp()
  await catalog.confirmed({ kind: 'rename', viewId: 'w', name: 'New' }, view('w', 'New'))
  await catalog.confirmed({ kind: 'create', name: 'Mine' }, view('x', 'Mine'))
  // The server still lists the old name and no `x`, yet the rename and the new view stay.
  await catalog.refreshMetadata()
  expect(await names()).toEqual(['v', 'New', 'Mine'])
  server.views = [view('v'), view('w', 'Theirs'), view('x', 'Mine')]
  // After word of a change to `w`, the server's name `Theirs` replaces the one given here.
  await catalog.changed('w', 'update')
  expect(await names()).toEqual(['v', 'Theirs', 'Mine'])
  // The order leaves `w` out; it is then deleted, so just `Mine` and `v` remain.
  await catalog.confirmed({ kind: 'reorder', viewIds: ['x', 'v'] }, null)
  await catalog.confirmed({ kind: 'delete', viewId: 'w' }, null)
  expect(await names()).toEqual(['Mine', 'v'])
  // Collected over the whole test; an empty id stands for the list as a whole.
  expect(events.map(({ viewId, action }) => `${action} ${viewId}`)).toEqual([
    'list w',
    'list x',
    'list ',
    'update w',
    'list ',
    'delete w',
  ])
})

test('saves run in their order, also behind one that failed, and wait while the view is busy', async () => {
  const sent: unknown[] = []
  let isBusy = false
  const { catalog } = await setUp({
    canSave: () => !isBusy,
    actions: {
      async saveViewConfig({ sorts }) {
        sent.push(sorts?.[0]?.fieldId)
        // Fails on the first call only, after noting it, so `sent` shows both attempts.
        if (sent.length === 1) throw new Error('full')
      },
    },
  })
  const first = catalog.saveQuery('v', {}, sortedBy('a'))
  // Started while the first save is still pending. The failure reaches the first caller alone, and
  // the second save still runs, after it.
  const second = catalog.saveQuery('v', sortedBy('a'), sortedBy('b'))
  await expect(first).rejects.toThrow('full')
  await second
  expect(sent).toEqual(['a', 'b'])
  // `canSave` reads this flag at each call, so the next save is rejected as busy.
  isBusy = true
  await expect(catalog.saveQuery('v', {}, {})).rejects.toThrow('view-management-busy')
})
