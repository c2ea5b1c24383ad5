import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createViewManagementApi } from '../../core/flush/gridApi.ts'
import type { GridSessionOptions } from '../../core/session/sessionOptions.ts'
import { createMemoryPersistence } from '../../core/storage/persistence.ts'
import { createWorld } from '../../core/testing/worldForTests.ts'
import { createTableView } from './tableView.ts'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

async function openView(given: Partial<GridSessionOptions> = {}) {
  const world = createWorld()
  const ask = async ({ url, data }: { url: string; data: unknown }) =>
    world.server.request({ url, body: Object(data) }, { userId: 'ada', rightTo: () => 'edit' })
  const tab = world.openTab('ada', { viewManagementApi: createViewManagementApi(ask), ...given })
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  let isReader = false
  const view = createTableView(tab.session, { canWrite: () => !isReader })
  const read = view.read()
  await world.calmDown()
  await read
  return {
    view,
    world,
    becomeReader() {
      isReader = true
    },
    /** The views in their order, the shown one in brackets. */
    tabs: () =>
      view
        .state()
        .entries.map(({ name }) => (name === view.state().shown?.name ? `[${name}]` : name))
        .join(' '),
    async done(work: Promise<unknown>) {
      await Promise.all([work, world.calmDown()])
      await world.calmDown()
    },
  }
}

test.each([
  ['a durable storage', {}],
  ['memory only', { persistence: createMemoryPersistence() }],
])('views are made, changed and chosen with %s, and chosen by readers, too', async (_name, storage) => {
  const { view, world, tabs, done, becomeReader } = await openView(storage)
  const [{ target: first }] = view.state().entries
  const making = view.manage({ kind: 'create', name: 'Second' })
  // Nobody waits for a new view before they arrange it.
  const sorts = [{ fieldId: view.store.snapshot().fields[0].fieldId, direction: 'desc' as const }]
  await done(Promise.all([view.select(making), view.change({ query: { sorts } })]))
  const second = await making
  expect(tabs()).toBe('Grid view [Second]')
  const onServer = world.server.state.tables.get('table')!.views
  expect(onServer.map(each => [each.view.name, each.config.sorts ?? []])).toEqual([
    ['Grid view', []],
    ['Second', sorts],
  ])
  expect(view.store.getViewConfig()?.sorts).toEqual(sorts)

  becomeReader()
  await done(view.select(first))
  expect(tabs()).toBe('[Grid view] Second')
  await done(view.select(second))
  expect(tabs()).toBe('Grid view [Second]')
  view.dispose()
})

test('a table that this device knows opens in its view before the server answers', async () => {
  const { view, world, done } = await openView()
  const [{ fieldId }] = view.store.snapshot().fields
  for (const name of ['b', 'a']) await view.actions.addRow({ [fieldId]: name })
  await done(view.change({ query: { sorts: [{ fieldId, direction: 'asc' }] } }))
  view.dispose()

  const { session } = world.openTab('ada')
  const again = createTableView(session, { canWrite: () => true })
  expect(again.state().isRead).toBe(false)
  await session.openFromCache()
  await vi.waitFor(() => expect(again.state().isRead).toBe(true))
  expect(again.store.snapshot().records.map(record => record[fieldId])).toEqual(['a', 'b'])
  again.dispose()
})

test('a reader comes back to the view chosen last, and stays there if another one is out of reach', async () => {
  const { view, world, done } = await openView()
  const [{ fieldId }] = view.store.snapshot().fields
  for (const name of ['a', 'b']) await done(view.actions.addRow({ [fieldId]: name }))
  const filter = { fieldId, operator: 'eq', value: 'a' }
  for (const name of ['Second', 'Third']) {
    const making = view.manage({ kind: 'create', name })
    await done(Promise.all([view.select(making), view.change({ query: { filter } })]))
  }
  view.dispose()

  let isConnected = true
  const isOnline = () => isConnected
  const visit = async () => {
    const { session } = world.openTab('ben', { isOnline })
    await session.openFromCache()
    await done(session.reconcile())
    const shown = createTableView(session, { canWrite: () => false })
    await done(shown.read())
    return shown
  }
  const names = ({ store }: typeof view) => store.snapshot().records.map(record => record[fieldId])
  const first = await visit()
  const [, second, third] = first.state().entries
  expect(names(first)).toEqual(['a', 'b'])
  await done(first.select(second.target))
  first.dispose()

  const again = await visit()
  isConnected = false
  await done(expect(again.select(third.target)).rejects.toThrow('view-unavailable'))
  expect([again.state().shown?.name, names(again)]).toEqual(['Second', ['a']])
  again.dispose()
})

test('a second tab shows what was done to views without a connection', async () => {
  let isConnected = true
  const isOnline = () => isConnected
  const { view, world, tabs, done } = await openView({ isOnline })
  const [{ target }] = view.state().entries
  const { session } = world.openTab('ada', { isOnline })
  await session.openFromCache()
  const otherView = createTableView(session, { canWrite: () => true })
  await done(otherView.read())

  isConnected = false
  await done(otherView.manage({ kind: 'rename', target, name: 'Renamed' }))
  expect(tabs()).toBe('[Renamed]')
  expect(world.server.state.tables.get('table')!.views[0].view.name).toBe('Grid view')
  view.dispose()
  otherView.dispose()
})

test.each([0, 3, 12])(
  'columns that two people add at once are %i turns apart, and in one order',
  async turns => {
    const { view, world, done } = await openView()
    const ben = world.openTab('ben')
    await ben.session.openFromCache()
    world.join(ben)
    const other = createTableView(ben.session, { canWrite: () => true })
    await done(other.read())
    const order = (each: typeof view) => each.store.snapshot().fields.map(field => field.name)
    await done(view.actions.addField({ name: 'first', uidt: 'SINGLE_LINE_TEXT' }))

    const news = () =>
      world
        .deliverable()
        .find(({ tab, content }) => tab.person === 'ada' && JSON.stringify(content).includes('theirs'))
    await other.actions.addField({ name: 'theirs', uidt: 'SINGLE_LINE_TEXT' })
    while (!news()) {
      await world.settle()
      for (const message of world.deliverable()) if (message !== news()) world.take(message).deliver()
    }
    const [{ fieldId: anchorFieldId }] = view.store.snapshot().fields
    const beside = { anchorFieldId, position: 'right' as const }
    const adding = view.actions.addField({ name: 'mine', uidt: 'SINGLE_LINE_TEXT', ...beside })
    for (let turn = 0; turn < turns; turn++) await new Promise(setImmediate)
    world.take(news()!).deliver()
    await done(adding)
    expect(order(view)).toEqual(['Name', 'mine', 'first', 'theirs'])
    // What others do to a view shows when it is read again.
    await done(other.read())
    expect(order(other)).toEqual(order(view))
    view.dispose()
    other.dispose()
  },
)

test('undo brings a deleted column back as the view had it: in its place, as wide, and sorted by', async () => {
  const { view, world, done } = await openView()
  for (const name of ['b', 'c']) await done(view.actions.addField({ name, uidt: 'NUMBER' }))
  const [name, b, c] = view.store.snapshot().fields
  const columns = [{ fieldId: c.fieldId, width: 90 }]
  const sorts = [{ fieldId: c.fieldId, direction: 'desc' as const }]
  await done(view.change({ query: { sorts }, columns, columnOrder: [name, c, b].map(each => each.fieldId) }))
  await done(view.actions.deleteField(c, 1))
  expect(view.store.getViewConfig()?.sorts).toEqual([])
  await done(world.tabs[0].session.history.undo())
  expect(view.store.snapshot().fields.map(field => field.name)).toEqual(['Name', 'c', 'b'])
  expect(view.store.getColumns()![1]).toMatchObject(columns[0])
  expect(view.store.getViewConfig()?.sorts).toEqual(sorts)
  view.dispose()
})

test("a reader keeps their own widths and sorting, and sees what others change in the view's columns", async () => {
  const { view, world, done, becomeReader } = await openView()
  becomeReader()
  const shown = () => view.store.snapshot().fields.map(field => field.fieldId)
  const [fieldId] = shown()
  const columns = [{ fieldId, width: 400 }]
  const sorts = [{ fieldId, direction: 'desc' as const }]
  await done(view.change({ columns }))
  await done(view.change({ query: { sorts } }))
  const { session } = world.tabs[0]
  const writer = createTableView(session, { canWrite: () => true })
  await done(writer.read())
  await done(session.actions.addField({ name: 'b', uidt: 'NUMBER' }))
  await done(writer.change({ columns: [{ fieldId: shown()[1], show: false }] }))
  await done(view.refresh())
  expect(shown()).toEqual([fieldId])
  expect(view.store.getColumns()![0]).toMatchObject(columns[0])
  expect(view.store.getViewConfig()?.sorts).toEqual(sorts)
  writer.dispose()
  view.dispose()
})

test('tabs are arranged as they were dropped, with a view that somebody else has made meanwhile', async () => {
  const { view, tabs, done } = await openView()
  await done(view.manage({ kind: 'create', name: 'Second' }))
  const [first, second] = view.state().entries.map(entry => entry.target)
  await done(view.manage({ kind: 'create', name: 'Third' }))
  await done(view.manage({ kind: 'reorder', targets: [second, first] }))
  expect(tabs()).toBe('Second [Grid view] Third')
  view.dispose()
})

test('a panel that asks for the stored setting begins with what a colleague has set', async () => {
  const { view, world, done } = await openView()
  const ben = world.openTab('ben')
  await ben.session.openFromCache()
  world.join(ben)
  const other = createTableView(ben.session, { canWrite: () => true })
  await done(other.read())
  const [{ fieldId }] = view.store.snapshot().fields
  const filter = { conjunction: 'and' as const, conditions: [{ fieldId, operator: 'notEmpty' }] }
  await done(other.change({ query: { filter } }))
  expect(view.store.getViewConfig()?.filter).toBeFalsy()
  await done(view.refresh())
  expect(view.store.getViewConfig()?.filter).toEqual(filter)
  view.dispose()
  other.dispose()
})
