import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CODE } from '../model/contract.ts'
import type { GridView } from '../model/view.ts'
import type { ViewConfigChanges, ViewIntent } from '../model/viewIntent.ts'
import { createViewWorld, tableId } from '../testing/viewsForTests.ts'
import type { ViewDraftsOptions } from './draftContext.ts'

const MINUTE = 60_000
let world: ReturnType<typeof createViewWorld>

beforeEach(() => {
  world = createViewWorld()
})
afterEach(() => world.close())

const openPage = (options?: Partial<ViewDraftsOptions>) => world.openPage(options)
const serverViews = () => world.views().map(({ view }) => view.name)
const create = (name: string): ViewIntent => ({ kind: 'create', name })

test('views are made, named and arranged offline; the server gets the same when it can be reached', async () => {
  const { drafts, admit, run, shown, link, main, field } = await openPage()
  await drafts.get(main, true)
  link.online = false
  const { target } = await admit(create('Plans'))
  await admit({ kind: 'rename', target, name: 'Goals' })
  const sorts = [{ fieldId: field, direction: 'desc' as const }]
  await admit({
    kind: 'saveConfig',
    target,
    changes: { query: { sorts }, columns: [{ fieldId: field, width: 90 }] },
  })
  expect(await shown()).toEqual(['Grid view synced', 'Goals pending'])
  expect(await drafts.get(target)).toMatchObject({
    config: { sorts },
    columns: [{ width: 90 }, {}],
    configLoaded: true,
  })
  await run()
  expect(serverViews()).toEqual(['Grid view'])

  link.online = true
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Goals'])
  expect(drafts.hasPending()).toBe(false)
  expect(await shown()).toEqual(['Grid view synced', 'Goals synced'])
  expect((await drafts.list())[1].target).toEqual(target)
  const [, resolved] = await drafts.list(true)
  expect(resolved).toMatchObject({
    target: await drafts.resolve(target),
    config: { sorts },
    canDuplicate: true,
  })
})

test('a new view is listed once, also when others tell of it before the server answers', async () => {
  const { admit, run, link, views, shown } = await openPage()
  await admit(create('Plans'))
  link.loseAnswers = true
  await run()
  link.loseAnswers = false
  await views.refreshMetadata()
  expect(serverViews()).toEqual(['Grid view', 'Plans'])
  expect(await shown()).toEqual(['Grid view synced', 'Plans failed'])
})

test('a command whose answer was lost is done once, also when another page takes over', async () => {
  const { admit, run, link, drafts } = await openPage()
  link.online = false
  await admit(create('Plans'))
  Object.assign(link, { online: true, loseAnswers: true })
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Plans'])
  drafts.dispose()
  world.time += MINUTE

  // It can't see the server's list, so it waits.
  const second = await openPage()
  second.link.loseAnswers = true
  await second.run()
  expect(second.link.sent).toBe(0)
  second.drafts.dispose()

  const third = await openPage()
  await third.run()
  expect(third.link.sent).toBe(0)
  expect(serverViews()).toEqual(['Grid view', 'Plans'])
  expect(await third.shown()).toEqual(['Grid view synced', 'Plans synced'])
})

test('views of one name that are made offline all get to the server', async () => {
  const { admit, run, link, shown } = await openPage()
  link.online = false
  for (let count = 0; count < 3; count++) await admit(create('Plans'))
  link.online = true
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Plans', 'Plans', 'Plans'])
  expect(await shown()).toEqual(serverViews().map(name => `${name} synced`))
})

test('a view whose answer was lost stays one view, also when people find it in the list meanwhile', async () => {
  const { drafts, views, admit, run, link, shown, field } = await openPage()
  const { target } = await admit(create('Plans'))
  link.loseAnswers = true
  await run()
  link.loseAnswers = false
  const { viewId } = world.views()[1].view
  await views.changed(viewId, 'create')
  await drafts.get({ viewId }, true)
  await admit({
    kind: 'saveConfig',
    target: { viewId },
    changes: { columns: [{ fieldId: field, width: 50 }] },
  })
  await admit({ kind: 'rename', target, name: 'Goals' })
  world.time += MINUTE
  await run()
  expect(await shown()).toEqual(['Grid view synced', 'Goals synced'])
  expect(await drafts.get(target)).toMatchObject({ name: 'Goals', columns: [{ width: 50 }, {}] })
})

test('a view made offline is one more, whatever others have named theirs meanwhile', async () => {
  const { admit, run, link, shown, views } = await openPage()
  link.online = false
  await admit(create('Plans'))
  world.ask('view/create', { tableId, name: 'Plans' })
  link.online = true
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Plans', 'Plans'])
  await views.refreshMetadata()
  expect(await shown()).toEqual(['Grid view synced', 'Plans synced', 'Plans synced'])
})

test('columns can be arranged at the moment when a colleague adds one', async () => {
  const { drafts, admit, store, views, main, field } = await openPage()
  const { fields } = store.snapshot()
  const { open } = views
  vi.spyOn(views, 'open').mockImplementationOnce((...view) => {
    store.setBase({ kind: 'setFields', fields: [...fields, { ...fields[1], fieldId: 'new' }] })
    return open(...view)
  })
  await admit({ kind: 'saveConfig', target: main, changes: { columnOrder: ['by', field] } })
  expect((await drafts.get(main)).columns.map(column => column.fieldId)).toEqual(['by', field, 'new'])
})

test('a failed command is tried again later and later', async () => {
  const { admit, run, link, errors } = await openPage()
  await admit(create('Plans'))
  link.refuse = CODE.failed
  const waits: number[] = []
  for (let wait = 0; waits.length < 8; wait += 500, world.time += 500) {
    await run()
    if (errors.length === waits.length) continue
    waits.push(wait / 1000)
    wait = 0
  }
  expect(waits.slice(1)).toEqual([1, 2, 4, 8, 16, 32, 60])
  link.refuse = 0
  world.time += MINUTE
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Plans'])
})

test('a refused change stays visible as failed, and holds up nothing else', async () => {
  const { drafts, admit, run, link, shown, main, field } = await openPage()
  await drafts.get(main, true)
  await admit({ kind: 'saveConfig', target: main, changes: { columns: [{ fieldId: field, width: 50 }] } })
  link.refuse = CODE.refused
  await run()
  link.refuse = 0
  expect(drafts.hasPending()).toBe(false)
  await admit({ kind: 'rename', target: main, name: 'Main' })
  await run()
  expect(serverViews()).toEqual(['Main'])
  expect(await drafts.get(main)).toMatchObject({ syncState: 'failed', canDuplicate: false })

  const changed = new Promise<void>(resolve => {
    drafts.subscribe(() => drafts.hasPending() && resolve())
  })
  await drafts.retry(main)
  await changed
  await drafts.ready()
  await run()
  expect(await shown()).toEqual(['Main synced'])
})

test('what is set anew takes the place of what was refused, piece by piece', async () => {
  const { drafts, admit, run, link, shown, main, field } = await openPage()
  await drafts.get(main, true)
  const save = (changes: ViewConfigChanges) => admit({ kind: 'saveConfig', target: main, changes })
  await admit({ kind: 'rename', target: main, name: 'Refused' })
  await save({ columns: [{ fieldId: field, width: 50 }], query: { filter: null } })
  link.refuse = CODE.refused
  await run()
  link.refuse = 0
  await save({ columns: [{ fieldId: field, width: 90 }] })
  await run()
  expect((await drafts.get(main)).columns[0].width).toBe(90)
  await save({ query: { filter: null } })
  await admit({ kind: 'rename', target: main, name: 'Main' })
  await run()
  expect(await shown()).toEqual(['Main synced'])
})

test('a column that others delete takes only along what was set by it, and theirs shows again there', async () => {
  const { drafts, views, admit, run, shown, link, main, field } = await openPage()
  await drafts.get(main, true)
  link.online = false
  const columns = [field, 'by'].map(fieldId => ({ fieldId, width: 50 }))
  const [first, second] = columns.map(({ fieldId }) => ({ fieldId, operator: 'notEmpty' }))
  const changes = {
    columns,
    columnOrder: [field, 'by'],
    query: {
      filter: { conjunction: 'and' as const, conditions: [first, second] },
      sorts: [{ fieldId: 'by', direction: 'asc' as const }],
    },
  }
  await admit({ kind: 'saveConfig', target: main, changes })
  const sorts = [{ fieldId: field, direction: 'desc' }]
  world.ask('view/config', { ...main, updateMask: ['sorts'], sorts })
  await drafts.rejectField('by')
  link.online = true
  await run()
  expect(await shown()).toEqual(['Grid view synced'])
  const config = { filter: { conjunction: 'and', conditions: [first] }, sorts }
  expect(world.views()[0]).toMatchObject({ config, columns: [{ fieldId: field, width: 50, order: 0 }] })
  await views.refresh(main.viewId!, true)
  expect(await drafts.get(main)).toMatchObject({ config })
})

test('a view can be sorted by a column whose deletion was taken back before it reached the server', async () => {
  const { drafts, journal, admit, main } = await openPage()
  const restore = { kind: 'field/restore', body: { fieldId: 'by', opId: 'back', clientId: 'c' } } as const
  await journal.append({ opId: 'back', step: restore.kind, patch: { kind: 'noop' }, request: restore })
  const sorts = [{ fieldId: 'by', direction: 'asc' as const }]
  await admit({ kind: 'saveConfig', target: main, changes: { query: { sorts } } })
  await drafts.rejectField('by')
  expect((await drafts.read())!.operations).toMatchObject([{ intent: { changes: { query: { sorts } } } }])
})

test('looking for work stores nothing while there is none', async () => {
  const { drafts } = await openPage()
  const put = vi.spyOn(IDBObjectStore.prototype, 'put')
  expect(await drafts.runNext()).toBe(false)
  expect(put).not.toHaveBeenCalled()
  put.mockRestore()
})

test('a refused new view can be deleted with everything that waits for it', async () => {
  const { drafts, admit, run, link, shown } = await openPage()
  const { target } = await admit(create('Plans'))
  link.refuse = CODE.forbidden
  await run()
  await admit({ kind: 'rename', target, name: 'Goals' })
  expect(drafts.hasPending()).toBe(false)
  expect((await drafts.list())[1]).toMatchObject({ name: 'Goals', isRefused: true })
  await admit({ kind: 'delete', target })
  expect(await shown()).toEqual(['Grid view synced'])
  expect((await drafts.read())!.operations.map(operation => operation.state)).toEqual([
    'cancelled',
    'cancelled',
    'confirmed',
  ])
})

test('a refused new view gets there once it is tried again, with what waits for it', async () => {
  const { drafts, admit, run, link, shown } = await openPage()
  const { target } = await admit(create('Plans'))
  link.refuse = CODE.forbidden
  await run()
  await admit({ kind: 'rename', target, name: 'Goals' })
  link.refuse = 0
  await drafts.retry(target)
  await run()
  expect(serverViews()).toEqual(['Grid view', 'Goals'])
  expect(await shown()).toEqual(['Grid view synced', 'Goals synced'])
})

test('a grouping that the server cannot form stays here, unless somebody else may take over', async () => {
  const { drafts, admit, run, persistence, main } = await openPage()
  await drafts.get(main, true)
  const groups = [{ fieldId: 'by', direction: 'asc' as const }]
  const change: ViewIntent = { kind: 'saveConfig', target: main, changes: { query: { groups, sorts: [] } } }
  await admit(change)
  await run()
  expect(world.views()[0].config).toEqual({ sorts: [] })
  expect(await drafts.get(main)).toMatchObject({
    config: { groups },
    syncState: 'synced',
    canDuplicate: false,
  })
  expect(await persistence.viewConfig.get(tableId, main.viewId)).toMatchObject({ deferredGrouping: true })
  drafts.dispose()

  const shared = await openPage({ recordConfirmation: () => {} })
  const { operationId } = await shared.admit(change)
  await shared.run()
  const { operations } = (await shared.drafts.read())!
  expect(operations.find(each => each.operationId === operationId)?.error?.code).toBe('CONFIG_UNSAVED')
})

test('a copy is made of what people see, and opens at once', async () => {
  const { drafts, admit, run, main, field, link } = await openPage()
  await drafts.get(main, true)
  await admit({ kind: 'saveConfig', target: main, changes: { columns: [{ fieldId: field, width: 50 }] } })
  await expect(admit({ kind: 'duplicate', source: main, name: 'Copy' })).rejects.toThrow('DEPENDENCY_PENDING')
  await run()
  const { target } = await admit({ kind: 'duplicate', source: main, name: 'Copy' })
  await admit({ kind: 'reorder', targets: [target, main] })
  expect((await drafts.list()).map(entry => entry.name)).toEqual(['Copy', 'Grid view'])
  await run()
  expect(serverViews()).toEqual(['Copy', 'Grid view'])
  link.online = false
  expect((await drafts.get(target)).columns[0]).toMatchObject({ fieldId: field, width: 50 })
})

test('two pages never run operations at the same time', async () => {
  const first = await openPage()
  const second = await openPage()
  await first.admit(create('Plans'))
  const runs = await Promise.all([first.drafts.runNext(), second.drafts.runNext()])
  expect(runs.filter(Boolean)).toHaveLength(1)
  expect(serverViews()).toEqual(['Grid view', 'Plans'])
})

test('offline only what this device knows can be changed', async () => {
  const { admit, link, main, field } = await openPage()
  link.online = false
  await expect(admit({ kind: 'reorder', targets: [main] })).rejects.toThrow('OFFLINE')
  await expect(admit({ kind: 'duplicate', source: main, name: 'Copy' })).rejects.toThrow('OFFLINE')
  const widths = { columns: [{ fieldId: field, width: 50 }] }
  await expect(admit({ kind: 'saveConfig', target: main, changes: widths })).rejects.toThrow('CONFIG_UNSAVED')
  await expect(admit({ kind: 'delete', target: main })).rejects.toThrow('DEFAULT_VIEW')
})

test('a view that others delete is gone with its changes, and the default view is shown instead', async () => {
  const { drafts, views, admit, run, shown, main } = await openPage()
  const { target } = await admit(create('Plans'))
  await run()
  await drafts.select(target)
  await admit({ kind: 'rename', target, name: 'Goals' })
  const { viewId } = await drafts.resolve(target)
  const cancelled = new Promise<void>(resolve => {
    drafts.subscribe(() => !drafts.hasPending() && resolve())
  })
  await views.changed(viewId!, 'delete')
  await cancelled
  expect(await shown()).toEqual(['Grid view synced'])
  expect(await drafts.selection(target)).toEqual(main)
})

test('the native app can take operations over and report what became of them', async () => {
  const { drafts, admit, shown, main, field, journal } = await openPage()
  await drafts.get(main, true)
  const [made, nameless] = [await admit(create('Plans')), await admit(create('Nameless'))]
  const renamed = await admit({ kind: 'rename', target: nameless.target, name: 'Lost' })
  const config = await admit({
    kind: 'saveConfig',
    target: main,
    changes: { columns: [{ fieldId: field, width: 5 }] },
  })
  const given = await drafts.handOff(true)
  expect(given.map(({ opId, status }) => [opId, status])).toEqual(
    [made, nameless, renamed, config].map(({ writeId }) => [writeId, 'handedOff']),
  )
  expect(given[0].viewState).toMatchObject({
    tableId: tableId,
    views: [{ name: 'Plans' }, { name: 'Lost' }, {}],
  })
  expect(await drafts.runNext()).toBe(false)
  const view: GridView = { viewId: 'native', tableId: tableId, name: 'Plans', type: 'GRID' }
  await drafts.settleExternal([
    { opId: config.writeId, outcome: 'failed', code: CODE.refused },
    { opId: nameless.writeId, outcome: 'success', data: null },
    { opId: renamed.writeId, outcome: 'success' },
    { opId: made.writeId, outcome: 'success', data: { view } },
    { opId: 'unknown', outcome: 'success' },
  ])
  expect(await drafts.resolve(made.target)).toEqual({ viewId: 'native' })
  expect(await shown()).toEqual(['Grid view failed', 'Plans synced', 'Lost failed'])
  const left = (await journal.listAll()).map(entry => [entry.status, entry.view?.error?.code])
  expect(left).toEqual([
    ['blocked', 'MISSING_VIEW_ID'],
    ['blocked', 'DEPENDENCY_FAILED'],
    ['blocked', 'CONFIG_UNSAVED'],
  ])
})
