import 'fake-indexeddb/auto'
import { expect, test } from 'vitest'
import { createOpJournal, type NewWrite } from '../journal/opJournal.ts'
import type { GridRow } from '../model/row.ts'
import { createIdbPersistence } from '../storage/persistence.ts'
import { cells, created, deleted, moved, who, write } from '../testing/writesForTests.ts'
import { createRowCoordinator, type TableUpdate } from './rowCoordinator.ts'

let accounts = 0

/** A session's rows and journal, as they are after a snapshot. */
async function openRows(rows: GridRow[] = [row('r')], cacheKey = `rows-${++accounts}`) {
  const persistence = createIdbPersistence({ cacheKey })
  const clock = { now: 1000 }
  const now = () => ++clock.now
  const journal = createOpJournal({ persistence, tableId: 't', clientId: 'c', now })
  const account = { name: 'ada' }
  const coordinator = createRowCoordinator({ persistence, tableId: 't', identity: () => account.name, now })
  const install = async (snapshot: readonly GridRow[]) => {
    const views = [{ viewId: 'v', tableId: 't', name: '', type: 'GRID' }]
    await coordinator.snapshot({
      rows: snapshot,
      fields: [],
      views,
      watermark: '0',
      offlineCapable: true,
      truncated: false,
    })
    return coordinator.complete()
  }
  if (rows.length) await install(rows)
  const add = async (...writes: NewWrite[]) => {
    for (const each of writes) await journal.append(each)
  }
  return { coordinator, journal, persistence, account, clock, install, add, cacheKey }
}

const row = (rowId: string, rev = 1, data = {}): GridRow => ({ rowId, rev, sortKey: `k${rowId}`, data })
const event = (type: string, rowId: string, rev: number, changes?: object) => ({ type, rowId, rev, changes })
const updated = (rev: number, changes: object, rowId = 'r') => event('ROW_UPDATE', rowId, rev, changes)
const shown = ({ rows }: Pick<TableUpdate, 'rows'>) =>
  Object.fromEntries(
    [...rows.values()].filter(each => !each.deleted).map(({ rowId, rev, data }) => [rowId, { rev, ...data }]),
  )

test.each<[string, object[], object | string]>([
  ['an edit', [updated(2, { x: 1 })], { r: { rev: 2, x: 1 } }],
  ['an edit that is known already', [updated(1, { x: 1 })], { r: { rev: 1 } }],
  ['a move', [updated(2, { __sortKey: 'z' })], { r: { rev: 2 } }],
  ['a deletion, told twice', [event('ROW_DELETE', 'r', 2), event('ROW_DELETE', 'r', 2)], {}],
  [
    'a row that comes back',
    [event('ROW_DELETE', 'r', 2), event('RESTORE', 'r', 3, { y: 1 })],
    { r: { rev: 3, y: 1 } },
  ],
  ['a column that nobody has told us of yet', [updated(2, { later: 1 })], { r: { rev: 2, later: 1 } }],
  ['an event of a newer server', [event('ROW_PAINT', 'r', 2), updated(2, { x: 1 })], { r: { rev: 2, x: 1 } }],
  [
    'a missing change, with everything around it',
    [updated(2, { x: 1 }), updated(4, { x: 3 })],
    'revision-gap',
  ],
  ['a change of an unknown row', [updated(2, { x: 1 }, 'new')], 'update-unknown-row'],
  ['a change of a deleted row', [event('ROW_DELETE', 'r', 2), updated(3, { x: 1 })], 'update-deleted-row'],
  ['a change of nothing', [updated(2, {})], 'ambiguous-empty-update'],
  [
    'a change without a revision',
    [{ type: 'ROW_UPDATE', rowId: 'r', changes: { x: 1 } }],
    'invalid-row-event',
  ],
  ['another place for the same revision', [updated(1, { __sortKey: 'z' })], 'conflicting-sort-key'],
])('live events: %s', async (_name, events, outcome) => {
  const { coordinator } = await openRows()
  const applied = coordinator.remote(events)
  if (typeof outcome === 'string') {
    await expect(applied).rejects.toThrow(outcome)
    expect(shown(await coordinator.read())).toEqual({ r: { rev: 1 } })
  } else expect(shown(await applied)).toEqual(outcome)
})

test('what a snapshot lacks may be gone: a late event brings it back only with proof', async () => {
  const { coordinator } = await openRows()
  const late = event('ROW_CREATE', 'late', 1, { __sortKey: 'z' })
  await expect(coordinator.remote([late])).rejects.toThrow('unproven-creation')
  // In the server's log the same row is new for sure.
  expect(shown(await coordinator.remote([late], { watermark: '1' }))).toHaveProperty('late')
  await coordinator.remote([updated(2, { x: 1 })])
  expect(
    shown(await coordinator.remote([event('ROW_CREATE', 'next', 1, { __sortKey: 'z' })])),
  ).toHaveProperty('next')
})

test('a snapshot replaces what is older and keeps the objects of rows that are the same', async () => {
  const { coordinator, install } = await openRows([
    row('same', 1, { x: 1 }),
    row('old'),
    row('gone'),
    row('cut'),
  ])
  await coordinator.remote([event('ROW_DELETE', 'cut', 2), updated(2, { x: 'newer' }, 'old')])
  const before = (await coordinator.read()).rows.get('same')
  const update = await install([row('same', 1, { x: 1 }), row('old'), row('cut'), row('new')])
  expect(shown(update)).toEqual({ same: { rev: 1, x: 1 }, old: { rev: 2, x: 'newer' }, new: { rev: 1 } })
  expect(update.rows.get('same')).toBe(before)
})

test('a snapshot that isn’t whole changes nothing', async () => {
  const { coordinator } = await openRows()
  const baseline = { rows: [], fields: [], views: [], watermark: null, offlineCapable: true }
  await expect(coordinator.snapshot(baseline)).rejects.toThrow('truncated-snapshot')
  const placeless = { ...baseline, rows: [{ rowId: 'x', rev: 1, data: {} }], truncated: false }
  await expect(coordinator.snapshot(placeless)).rejects.toThrow('snapshot-missing-sort-key')
  expect(shown(await coordinator.read())).toEqual({ r: { rev: 1 } })
})

test('an answer for another account is refused', async () => {
  const { coordinator, account } = await openRows([])
  const capture = coordinator.capture()
  account.name = 'ben'
  await expect(coordinator.remote([], { watermark: '9' }, capture)).rejects.toThrow(
    'response-identity-changed',
  )
})

test('an answer that another tab has overtaken changes nothing', async () => {
  const { coordinator, cacheKey } = await openRows()
  const other = (await openRows([], cacheKey)).coordinator
  const capture = coordinator.capture({ watermark: '0', fields: [] })
  await other.remote([updated(2, { x: 1 })], { watermark: '1' })
  await expect(coordinator.remote([], { watermark: '0.5' }, capture)).rejects.toThrow('outdated-answer')
  const field = { fieldId: 'f', tableId: 't', name: '', uidt: 'NUMBER' }
  await other.patchMeta({ fields: [field] })
  const columns = coordinator.capture({ fields: [] })
  await expect(coordinator.patchMeta({ fields: [] }, columns)).rejects.toThrow('outdated-answer')
  expect((await coordinator.read()).meta).toMatchObject({ watermark: '1', fields: [field] })
})

const ok = (data: unknown) => ({ kind: 'ok' as const, data })

test.each<[string, NewWrite, unknown, object | string]>([
  ['an edit', cells('a', 'r', { x: 1 }), [{ rowId: 'r', rev: 2 }], { r: { rev: 2, x: 1 } }],
  ['an edit whose event came first', cells('a', 'r', { x: 1 }), [{ rowId: 'r', rev: 1 }], { r: { rev: 1 } }],
  [
    'an edit behind one that we don’t know',
    cells('a', 'r', { x: 1 }),
    [{ rowId: 'r', rev: 3 }],
    'revision-gap',
  ],
  [
    'a new row',
    created('a', 'n', { x: 1 }),
    { rowId: 'n', rev: 1, sortKey: 'z' },
    { r: { rev: 1 }, n: { rev: 1, x: 1 } },
  ],
  ['a deletion without a revision', deleted('a', 'r'), null, {}],
  ['a move', moved('a', 'r'), { rev: 2, sortKey: 'z' }, { r: { rev: 2 } }],
])('answers: %s', async (_name, change, data, outcome) => {
  const { coordinator, journal, add } = await openRows()
  await add(change)
  const acknowledged = coordinator.acknowledge(change.request, ['a'], ok(data))
  if (typeof outcome === 'string') {
    await expect(acknowledged).rejects.toThrow(outcome)
    expect(await journal.listAll()).toHaveLength(1)
  } else {
    expect(shown(await acknowledged)).toEqual(outcome)
    expect(await journal.listAll()).toEqual([])
  }
})

test('a deletion leaves a trace that late events can’t undo', async () => {
  const { coordinator, add } = await openRows([row('r', 4)])
  await add(deleted('a', 'r'))
  const { rows } = await coordinator.acknowledge(deleted('a', 'r').request, ['a'], ok(null))
  expect(rows.get('r')).toMatchObject({ deleted: true, rev: 5 })
  expect(shown(await coordinator.remote([updated(4, { x: 1 })]))).toEqual({})
})

test('refused and unclear writes stay until it is known what became of them', async () => {
  const { coordinator, journal, add } = await openRows()
  const writes = [
    cells('refused', 'r', { a: 1 }),
    cells('stored', 'r', { b: 1, since: 'changed' }),
    cells('nothing', 'r', { c: 1 }),
  ]
  await add(...writes, cells('lost', 'r', { d: 1 }))
  await coordinator.acknowledge(writes[0].request, ['refused'], { kind: 'terminal', error: 'no right' })
  await coordinator.acknowledge(writes[1].request, ['stored'], { kind: 'ok-needs-resync' })
  await coordinator.acknowledge(writes[2].request, ['nothing'], { kind: 'ok-needs-resync', data: [] })
  await coordinator.acknowledge(writes[2].request, ['lost'], { kind: 'ok-needs-resync' })
  const start = await coordinator.read()
  await coordinator.remote([updated(2, { b: 1, since: null })], { watermark: '5' })
  await coordinator.complete(start)
  const left = (await journal.listAll()).map(
    ({ opId, status, lastError }) => `${opId} ${status}: ${lastError}`,
  )
  expect(left).toEqual([
    'refused blocked: no right',
    'nothing blocked: TARGET_REMOVED',
    'lost blocked: TARGET_REMOVED',
  ])
})

test('our own event settles a write whose answer is lost, and names the new row', async () => {
  const { coordinator, journal, add } = await openRows()
  await add(created('a', 'local'), cells('b', 'local', { x: 1 }))
  const told = { ...event('ROW_CREATE', 'server', 1, { __sortKey: 'z' }), opId: 'a', clientId: 'c' }
  const update = await coordinator.remote([told])
  expect(update.serverId('row', 'local')).toBe('server')
  expect(await journal.listAll()).toMatchObject([
    { opId: 'b', request: { body: { changes: [{ rowId: 'server' }] } } },
  ])
  await add(cells('c', 'local', { y: 1 }))
  expect(JSON.stringify(await journal.listAll())).not.toContain('local')
})

test('each tab hears of every row that changed, whoever wrote it', async () => {
  const first = await openRows()
  const second = await openRows([], first.cacheKey)
  await second.coordinator.read()
  await first.coordinator.remote([updated(2, { x: 1 })])
  // The second tab gets the event when the rows have it already.
  const update = await second.coordinator.remote([updated(2, { x: 1 })])
  expect([...update.changes!.keys()]).toEqual(['r'])
  await first.install([row('r', 3)])
  expect(shown(await second.coordinator.remote([updated(4, { x: 2 })]))).toEqual({ r: { rev: 4, x: 2 } })
})

test('another account never gets the rows', async () => {
  const { persistence } = await openRows()
  const stranger = createRowCoordinator({ persistence, tableId: 't', identity: () => 'eve' })
  await expect(stranger.read()).rejects.toThrow('identity-changed')
})

test('of a write to several rows, what came too late for a deleted one stays and is told apart', async () => {
  const { coordinator, journal, add } = await openRows([row('r'), row('s')])
  const changes = [
    { rowId: 'r', values: { x: 1 } },
    { rowId: 's', values: { x: 2 } },
  ]
  const paste = write('a', { kind: 'row/update-cells', body: { tableId: 't', changes, ...who('a') } })
  await add(paste)
  await coordinator.remote([{ ...updated(2, { x: 1 }), opId: 'a#1' }])
  await coordinator.acknowledge(paste.request, ['a'], ok([{ rowId: 'r', rev: 2 }]))
  const [{ status, lastError, supersededCells }] = await journal.listAll()
  expect([status, lastError, supersededCells]).toEqual([
    'blocked',
    'TARGET_REMOVED',
    [{ rowId: 'r', fieldId: 'x' }],
  ])
})

test('a repeated answer doesn’t bring back a column that is gone since', async () => {
  const { coordinator, add } = await openRows()
  const field = { fieldId: 'f', tableId: 't', name: 'new', uidt: 'NUMBER' }
  const create = write('a', { kind: 'field/create', body: { ...field, opId: 'a', clientId: 'c' } })
  await add({ ...create, patch: { kind: 'insertField', field } })
  const answered = () => coordinator.acknowledge(create.request, ['a'], ok({ ...field, name: 'as stored' }))
  expect((await answered()).meta.fields).toEqual([{ ...field, name: 'as stored' }])
  await coordinator.patchMeta({ fields: [] })
  expect((await answered()).meta.fields).toEqual([])
})

test('a repeated answer doesn’t bring back a row that a newer snapshot lacks', async () => {
  const { coordinator, journal, add } = await openRows()
  const create = created('a', 'new', { x: 1 })
  await add(create)
  const data = { rowId: 'new', rev: 1, sortKey: 'z' }
  const answered = await coordinator.acknowledge(create.request, ['a'], { ...ok(data), isRepeated: true })
  expect(shown(answered)).toEqual({ r: { rev: 1 } })
  await coordinator.complete(answered)
  expect(await journal.listAll()).toEqual([])
})
