import 'fake-indexeddb/auto'
import { beforeEach, expect, test } from 'vitest'
import { createOpJournal } from '../journal/opJournal.ts'
import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { GridView } from '../model/view.ts'
import type { ViewIntent, ViewTarget } from '../model/viewIntent.ts'
import { createIdbPersistence, createMemoryPersistence } from '../storage/persistence.ts'
import type { ViewBase } from './draftViews.ts'
import { createViewDraftWorkspace, type DraftWorkspaceOptions } from './draftWorkspace.ts'

const columns = ['a', 'b'].map((fieldId, order) => ({ fieldId, order }))
const base: ViewBase = {
  defaultViewId: 'main',
  defaultViewConfirmed: true,
  views: ['main', 'other'].map(viewId => ({ viewId, name: viewId, config: {}, columns })),
  defaultColumns: columns,
}
const offline = { ...base, offline: true }
const main: ViewTarget = { viewId: 'main' }
const other: ViewTarget = { viewId: 'other' }
const create: ViewIntent = { kind: 'create', name: ' Plans ' }
const rename = (target: ViewTarget, name: string): ViewIntent => ({ kind: 'rename', target, name })
const sorted = (target: ViewTarget, fieldId: string): ViewIntent => ({
  kind: 'saveConfig',
  target,
  changes: { query: { sorts: [{ fieldId, direction: 'asc' }] } },
})

let databases = 0
let time: number
beforeEach(() => {
  databases++
  time = 1_000_000
})

function open(options: Partial<DraftWorkspaceOptions> = {}) {
  const persistence = createIdbPersistence({ cacheKey: `drafts-${databases}` })
  let ids = 0
  const workspace = createViewDraftWorkspace({
    tableId: 't',
    persistence,
    newId: () => `id${++ids}`,
    isAllowed: () => true,
    now: () => time,
    ...options,
  })
  let operations = 0
  const admit = async (intent: ViewIntent, over = base) =>
    (await workspace.admit({ operationId: `op${++operations}`, intent }, over)).operation
  /** Sends an operation and gets the server's answer. */
  const run = async ({ operationId, writeId }: { operationId: string; writeId: string }, viewId?: string) => {
    await workspace.markDispatched(operationId, writeId)
    return workspace.confirm(operationId, writeId, viewId)
  }
  /** What waits to be sent: each request's kind with what it is about. */
  const queue = async () =>
    (await persistence.ops.listByTable('t')).map(({ request, status }) => {
      const { target, name, viewId } = request.body as { target?: ViewTarget; name?: string; viewId?: string }
      return [request.kind, target ?? viewId ?? name, status].filter(Boolean)
    })
  const names = async () => (await workspace.read()).views.filter(view => !view.hidden).map(view => view.name)
  return { workspace, persistence, admit, run, queue, names }
}

test('a view made offline can be changed at once; its changes wait for it and then name it as the server does', async () => {
  const { workspace, admit, run, queue, names } = open()
  const made = await admit(create, offline)
  const renamed = await admit(rename(made.target, 'Goals'), offline)
  expect(await names()).toEqual(['Goals'])
  expect(renamed.dependencies).toEqual([made.operationId])
  await expect(workspace.markDispatched(renamed.operationId, renamed.writeId)).rejects.toThrow(
    'DEPENDENCY_PENDING',
  )
  await run(made, 'server')
  expect(await queue()).toEqual([['view/rename', { viewId: 'server' }, 'pending']])
  expect(await workspace.resolve(made.target)).toEqual({ viewId: 'server' })
  await run(renamed)
  expect((await workspace.read()).views[0].touched).toEqual({})
  expect(await queue()).toEqual([])
})

test('a view that is deleted before anybody heard of it leaves no trace at the server', async () => {
  const { admit, queue, names } = open()
  const made = await admit(create)
  await admit(rename(made.target, 'Goals'))
  await admit({ kind: 'delete', target: made.target })
  expect(await queue()).toEqual([])
  expect(await names()).toEqual([])
})

test('newer changes take older ones along, and refused ones that they cover go', async () => {
  const { workspace, admit, queue } = open()
  const first = await admit(rename(other, 'A'))
  await admit(rename(other, 'B'))
  // Somebody may have been about to send it.
  expect(await workspace.markDispatched(first.operationId, first.writeId)).toBeNull()
  await admit({ kind: 'saveConfig', target: other, changes: { columnOrder: ['b', 'a'] } })
  const both = await admit(sorted(other, 'a'))
  expect(both.intent).toMatchObject({
    changes: { columnOrder: ['b', 'a'], query: { sorts: [{ fieldId: 'a' }] } },
  })
  expect(await queue()).toEqual([
    ['view/rename', other, 'pending'],
    ['view/config', 'other', 'pending'],
  ])
  await workspace.fail(both.operationId, both.writeId, { code: 'CONFIG_UNSAVED', retryable: false })
  await admit(sorted(other, 'b'))
  expect((await queue()).at(1)).toEqual(['view/config', 'other', 'blocked'])
  await admit({
    kind: 'saveConfig',
    target: other,
    changes: { columnOrder: ['a', 'b'], query: { sorts: [] } },
  })
  expect(await queue()).toEqual([
    ['view/rename', other, 'pending'],
    ['view/config', 'other', 'pending'],
  ])
})

test('local settings win over the copy of the server until it has taken them', async () => {
  const { workspace, admit, run } = open()
  const first = await admit(sorted(other, 'a'))
  await workspace.markDispatched(first.operationId, first.writeId)
  const second = await admit(sorted(other, 'b'))
  await workspace.confirm(first.operationId, first.writeId)
  const changed = {
    ...base,
    views: [{ ...base.views[0], viewId: 'other', name: 'Theirs', config: { sorts: [] } }],
  }
  const viewNow = async () => (await workspace.select(other, changed)).views[0]
  expect(await viewNow()).toMatchObject({ name: 'Theirs', config: { sorts: [{ fieldId: 'b' }] } })
  await run(second)
  expect((await viewNow()).config).toEqual({ sorts: [] })
})

test.each<[string, ViewIntent, ViewBase, string]>([
  ['the default view deleted', { kind: 'delete', target: main }, base, 'DEFAULT_VIEW'],
  [
    'a view deleted while nobody knows the default',
    { kind: 'delete', target: other },
    { ...offline, defaultViewConfirmed: false },
    'CONFIG_UNSAVED',
  ],
  ['an unknown view renamed', rename({ viewId: 'x' }, 'X'), base, 'VIEW_NOT_FOUND'],
  ['an order without a view', { kind: 'reorder', targets: [main] }, base, 'INVALID_INTENT'],
  ['an order with a view twice', { kind: 'reorder', targets: [main, main] }, base, 'INVALID_INTENT'],
  [
    'a column order without a column',
    { kind: 'saveConfig', target: main, changes: { columnOrder: ['a', 'a'] } },
    base,
    'INVALID_INTENT',
  ],
])('refused: %s', async (_name, intent, over, code) => {
  const { admit, queue } = open()
  await expect(admit(intent, over)).rejects.toThrow(code)
  expect(await queue()).toEqual([])
})

test('a copy waits until its source is on the server as it is', async () => {
  const { admit, run } = open()
  const made = await admit(create)
  const copy = (source: ViewTarget) => admit({ kind: 'duplicate', source, name: 'Copy' })
  await expect(copy(made.target)).rejects.toThrow('DEPENDENCY_PENDING')
  await run(made, 'server')
  const change = await admit(sorted(made.target, 'a'))
  await expect(copy(made.target)).rejects.toThrow('DEPENDENCY_PENDING')
  await run(change)
  await admit({ kind: 'reorder', targets: [other, main, made.target] })
  expect(await copy(made.target)).toMatchObject({ state: 'pending', dependencies: [] })
})

test('an operation id stands for one intent', async () => {
  const { workspace } = open()
  const admit = (name: string) => workspace.admit({ operationId: 'op', intent: rename(other, name) }, base)
  const first = await admit('A')
  expect(await admit('A')).toMatchObject({ kind: 'replayed', operation: first.operation })
  await expect(admit('B')).rejects.toThrow('OPERATION_CONFLICT')
})

test('two drafts never become one view', async () => {
  const { workspace, admit, run } = open()
  const [one, two] = [await admit(create), await admit({ ...create, name: 'Two' })]
  await run(one, 'server')
  await workspace.confirm(one.operationId, one.writeId, 'server')
  await expect(run(two, 'server')).rejects.toThrow('OPERATION_CONFLICT')
  await expect(workspace.confirm(two.operationId, two.writeId)).rejects.toThrow('INVALID_INTENT')
})

test('a lease lets one page work, and keeps the native app out until it lapses', async () => {
  const { workspace, admit } = open()
  const { writeId } = await admit(create)
  expect(await workspace.acquireLease('a', time + 10)).toBe(true)
  expect(await workspace.acquireLease('a', time + 20)).toBe(true)
  expect(await open().workspace.acquireLease('b', time + 20)).toBe(false)
  expect(await workspace.handOff()).toEqual([])
  time += 20
  expect(await workspace.handOff()).toEqual([writeId])
  expect(await workspace.handOff()).toEqual([])
})

const view = (viewId: string, more: Partial<GridView> = {}): GridView => ({
  viewId,
  tableId: 't',
  name: 'Plans',
  type: 'GRID',
  ...more,
})
test('a view made offline is recognised at the server, unless it could be another one', async () => {
  const { workspace, admit, queue } = open()
  const { operationId, writeId, target } = await admit(create, offline)
  const isRecognised = (found: GridView) => workspace.confirmRecoveredCreate(operationId, writeId, found)
  expect(await isRecognised(view('other'))).toBe(false)
  expect(await isRecognised(view('new', { name: ' Plans ' }))).toBe(false)
  const twin = await admit(create, offline)
  expect(await isRecognised(view('new'))).toBe(false)
  await admit({ kind: 'delete', target: twin.target }, offline)
  expect(await isRecognised(view('new'))).toBe(true)
  expect(await workspace.resolve(target)).toEqual({ viewId: 'new' })
  expect(await queue()).toEqual([])
})

test('what others delete takes the changes along that it concerns', async () => {
  const { workspace, admit, queue, names } = open()
  await admit(sorted(other, 'a'))
  await admit(rename(main, 'Main'))
  await workspace.cancelDeleted('other')
  expect(await queue()).toEqual([['view/rename', main, 'pending']])
  expect(await names()).toEqual(['Main'])
})

test('operations keep their place among the other writes of the table', async () => {
  const { persistence, admit, queue, workspace } = open()
  const journal = createOpJournal({ persistence, tableId: 't', clientId: 'c' })
  const append = (opId: string) =>
    journal.append({
      opId,
      step: 'row/delete',
      patch: { kind: 'noop' },
      request: { kind: 'row/delete', body: { tableId: 't', rowIds: [opId], opId, clientId: 'c' } },
    })
  await append('first')
  await admit(create)
  await append('last')
  expect((await queue()).map(([kind]) => kind)).toEqual(['row/delete', 'view/create', 'row/delete'])
  await workspace.remapFieldId('a', 'server-a')
  const places = (await persistence.ops.listByTable('t')).map(entry => entry.seq)
  expect(new Set(places).size).toBe(3)
})

test('receipts go when nobody can ask for them any more, except for where drafts came from', async () => {
  const { workspace, admit, run } = open()
  await run(await admit(create), 'server')
  await run(await admit(rename(other, 'B')))
  time += MAX_OPERATION_AGE_MS + 1
  await workspace.retry()
  expect((await workspace.exportState()).receipts.map(receipt => receipt.intent.kind)).toEqual(['create'])
})

test('without the right or a durable storage nothing is written', async () => {
  const refused = open({ isAllowed: () => false })
  await expect(refused.admit(create)).rejects.toThrow('PERMISSION_DENIED')
  expect(await refused.queue()).toEqual([])
  const inMemory = open({ persistence: createMemoryPersistence() })
  await expect(inMemory.workspace.read()).rejects.toThrow('STORAGE_UNAVAILABLE')
})

test('a handed-over state fills an empty table only, and only its own', async () => {
  const { workspace, admit } = open()
  await admit(create)
  const exported = await workspace.exportState()
  databases++
  const { workspace: target } = open()
  await target.restore(exported)
  await target.restore({ ...exported, views: [] })
  expect((await target.read()).views).toEqual(exported.views)
  await expect(target.restore({ ...exported, tableId: 'x' })).rejects.toThrow('WORKSPACE_INVALID')
})
