/*
 * Runs the write queue on an in-memory IndexedDB, from storing a write to settling, blocking,
 * renaming or adopting it. Each test opens a journal, appends writes, moves them on through claims
 * and settle calls, and then reads back which entries are left and in what state. A second journal
 * on the same `cacheKey` plays another page or a later session, so what it sees has come through
 * the storage and not through memory. The fake IndexedDB has to be loaded before anything opens a
 * database.
 */
import 'fake-indexeddb/auto'
import { afterEach, expect, test, vi } from 'vitest'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import { createIdbPersistence } from '../storage/persistence.ts'
import {
  cells,
  created,
  deleted,
  madeField,
  renamedField,
  sorted,
  who,
  write,
} from '../testing/writesForTests.ts'
import type { SupersededEntry } from './cellWrites.ts'
import { createOpJournal, type JournalOptions } from './opJournal.ts'

const DAY = 24 * 60 * 60 * 1000
let accounts = 0

/** A journal whose clock stands still and whose ids count up. */
function openJournal(options: Partial<JournalOptions> & { cacheKey?: string } = {}) {
  // A fresh key for each call keeps the tests apart. Passing the key of an earlier journal gives a
  // second page on the same stored queue.
  const cacheKey = options.cacheKey ?? `journal-${++accounts}`
  const persistence = createIdbPersistence({ cacheKey })
  // Each journal has a clock object of its own, starting at the same moment. Moving one leaves the
  // other where it was.
  const clock = { now: 100 * DAY }
  const superseded: SupersededEntry[] = []
  let ids = 0
  const journal = createOpJournal({
    persistence,
    tableId: 't',
    clientId: 'c',
    now: () => clock.now,
    newOpId: () => `new${++ids}`,
    onSuperseded: changes => superseded.push(...changes),
    ...options,
  })
  return { journal, persistence, clock, superseded, cacheKey }
}

type Journal = ReturnType<typeof openJournal>['journal']
const ids = (entries: readonly JournalEntry[]) => entries.map(entry => entry.opId)
const sendable = async (journal: Journal) => ids(await journal.listSendable())
/**
 * Nothing leaves here: this takes the entry into flight as a sender would, and resolves to false
 * when the journal forbids sending it.
 */
const send = (journal: Journal, entry: JournalEntry) =>
  journal.claim({ request: entry.request, entries: [entry] })

// The spies sit on `IDBTransaction.prototype`, which all tests here share, so one left behind
// would count or break the commits of the next test.
afterEach(() => vi.restoreAllMocks())

test('a later edit of a cell replaces the earlier one that was never sent', async () => {
  const { journal, superseded } = openJournal()
  await journal.append(cells('a', 'r', { x: 1, y: 1 }))
  await journal.append(cells('b', 'r', { x: 2 }))
  // The request of `a` still holds x and y. Only this list says that x is no longer its to send.
  expect((await journal.listAll())[0].supersededCells).toEqual([{ rowId: 'r', fieldId: 'x' }])
  await journal.append(cells('c', 'r', { y: 3 }))
  // With y gone too, `a` has no cell left and was never claimed, so it leaves the queue instead of
  // staying as an empty write.
  expect(ids(await journal.listAll())).toEqual(['b', 'c'])
  expect(superseded.at(-1)).toEqual({ opId: 'a', next: null })
})

test('an edit that may have been sent is repeated as it was, and the later one waits for it', async () => {
  const { journal, clock, cacheKey } = openJournal()
  const first = await journal.append(cells('a', 'r', { x: 1 }))
  expect(await send(journal, first)).toBe(true)
  await journal.append(cells('b', 'r', { x: 2 }))
  // `a` is in flight and `b` writes the same cell, so neither may go. `a` stays although `b` took
  // its only cell, because its claimed attempt may have arrived.
  expect(await sendable(journal)).toEqual([])

  // The page dies; the next one finds the attempt.
  const next = openJournal({ cacheKey }).journal
  expect((await next.load())[0]).toMatchObject({ status: 'pending', cellAttempt: first.request })
  // Both are listed, but claiming `b` alone fails while `a` is unsettled: being listed doesn't yet
  // allow a write to go without the earlier one.
  const [, second] = await next.listSendable()
  expect(await send(next, second)).toBe(false)
  await next.settleSuccess(['a'])
  expect(await send(next, second)).toBe(true)

  // What a page that is gone had under way comes back by itself, too.
  expect(await sendable(next)).toEqual([])
  // `next` claimed `b` and never settled it. Only the clock of the first journal moves on, past
  // the time for which a claim holds, so that journal may offer `b` again.
  clock.now += 90_000
  expect(await sendable(journal)).toEqual(['b'])
})

test('two pages never send one write at the same time', async () => {
  const { journal, cacheKey } = openJournal()
  const other = openJournal({ cacheKey }).journal
  const entry = await journal.append(cells('a', 'r', { x: 1 }))
  // Each claim is a storage step of its own. The second one finds the entry already in flight and
  // changes nothing.
  expect(await Promise.all([send(journal, entry), send(other, entry)])).toEqual([true, false])
})

// The last value says whether the second write has to wait while the first one is in its retry
// delay.
test.each([
  ['an edit behind the creation of its row', [created('a', 'r'), cells('b', 'r', { x: 1 })], true],
  ['an edit behind the creation of its column', [madeField('a', 'x'), cells('b', 'r', { x: 1 })], true],
  ['a sort behind the creation of its column', [madeField('a', 'x'), sorted('b', 'x')], true],
  ['a new row behind another new row', [created('a', 'r'), created('b', 'r2')], true],
  ['an edit of another row', [cells('a', 'r', { x: 1 }), cells('b', 'r2', { x: 1 })], false],
  ['an edit of another cell', [cells('a', 'r', { x: 1 }), cells('b', 'r', { y: 1 })], false],
])('%s, while the first waits for its retry', async (_name, writes, waits) => {
  const { journal, clock } = openJournal()
  for (const each of writes) await journal.append(each)
  await journal.settleTransient(['a'], 'no answer')
  expect(await sendable(journal)).toEqual(waits ? [] : ['b'])
  // The first failure delays by 1000 ms, and a write is due at exactly that moment, not just after
  // it.
  clock.now += 1000
  expect(await sendable(journal)).toEqual(['a', 'b'])
})

test('waits longer with every failure, at most a minute', async () => {
  const { journal, clock } = openJournal()
  await journal.append(cells('a', 'r', { x: 1 }))
  const waits: number[] = []
  for (let failure = 0; failure < 8; failure++) {
    await journal.settleTransient(['a'])
    // The clock stands still, so the difference is the delay itself. The number of attempts picks
    // it from the list: the fourth failure gives 10 s, and past the end of the list the last delay
    // repeats.
    waits.push((await journal.listAll())[0].nextRetryAt! - clock.now)
  }
  expect(waits).toEqual([1, 2, 5, 10, 30, 60, 60, 60].map(seconds => seconds * 1000))
})

test('keeps refused row writes and drops other refused ones', async () => {
  const { journal } = openJournal()
  await journal.append(cells('a', 'r', { x: 1 }))
  await journal.append(renamedField('b', 'x'))
  await journal.settleTerminal(['a', 'b'], 'no right')
  expect(await journal.listAll()).toMatchObject([{ opId: 'a', status: 'blocked', lastError: 'no right' }])
  await journal.append(cells('c', 'r', { x: 2 }))
  // A refused write no longer holds back later ones, even for the same cell. It also keeps its own
  // cell, since blocked entries aren't superseded.
  expect(await sendable(journal)).toEqual(['c'])
})

test('an edit that the server rolled back can be replaced again', async () => {
  const { journal } = openJournal()
  await send(journal, await journal.append(cells('a', 'r', { x: 1 })))
  await journal.append(cells('b', 'r', { x: 2 }))
  // `b` had already taken x, and `a` was kept only for its claimed attempt. Once the server says
  // that it applied nothing, on the first attempt, there is no reason left to keep `a`.
  await journal.settleTransient(['a'], 'conflict', true)
  expect(ids(await journal.listAll())).toEqual(['b'])
})

test('writes of one go share a commit and keep their order', async () => {
  const { journal } = openJournal()
  // Loading commits as well, so it has to be over before the spy starts to count.
  await journal.load()
  const commit = vi.spyOn(IDBTransaction.prototype, 'commit')
  // The first append starts a store that waits a moment before it collects its writes. The other
  // 49 are called in the same go and join it.
  await Promise.all(
    Array.from({ length: 50 }, (_, place) => journal.append(cells(`op${place}`, `r${place}`, { x: 1 }))),
  )
  expect(commit).toHaveBeenCalledTimes(1)
  expect((await journal.listAll()).map(entry => entry.seq)).toEqual(
    Array.from({ length: 50 }, (_, place) => place + 1),
  )
})

test('places rise across sessions, also after everything was cleared', async () => {
  const { journal, cacheKey } = openJournal()
  await journal.append(cells('a', 'r', { x: 1 }))
  await journal.clear()
  const next = openJournal({ cacheKey }).journal
  await next.load()
  // The new journal starts with no place in memory, so the 2 can only come from the counter, which
  // clearing the entries leaves in the storage.
  expect((await next.append(cells('b', 'r', { x: 1 }))).seq).toBe(2)
})

test('a full device gives up cached rows before it loses a write', async () => {
  const { journal, persistence, cacheKey } = openJournal()
  const row = { rowId: 'r', rev: 1, data: {} }
  await persistence.tableTransaction('t', () => ({ rows: new Map([['r', row]]), result: null }))
  // Only the next commit fails, which is that of the append below. The attempt after it gets the
  // real `commit` again.
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  await journal.append(cells('a', 'r', { x: 1 }))
  expect(ids(await journal.listAll())).toEqual(['a'])
  expect(await persistence.rows.listByTable('t')).toEqual([row])
  // The first page still has the row in memory. Only a new persistence on the same key shows that
  // the stored copy was given up.
  const nextPage = createIdbPersistence({ cacheKey })
  expect(await nextPage.rows.listByTable('t')).toEqual([])
  expect(await nextPage.meta.get('t')).toMatchObject({
    needsCalibration: true,
    calibrationReason: 'quota-eviction',
    watermark: null,
  })
})

test('drops what waited for more than 30 days, and tells', async () => {
  const onExpired = vi.fn()
  const { journal, clock } = openJournal({ onExpired })
  await journal.append(cells('old', 'r', { x: 1 }))
  clock.now += 31 * DAY
  await journal.append(cells('new', 'r2', { x: 1 }))
  expect(ids(await journal.load())).toEqual(['new'])
  expect(onExpired.mock.calls[0][0]).toHaveLength(1)
})

test('an old full view write becomes one with a mask and every column', async () => {
  const { journal, persistence } = openJournal()
  const fields = ['x', 'y', 'z'].map(fieldId => ({ fieldId, tableId: 't', name: '', uidt: 'NUMBER' }))
  await persistence.meta.put({
    tableId: 't',
    watermark: null,
    views: [],
    offlineCapable: true,
    fields,
    updatedAt: 0,
  })
  // There is no `updateMask`, and just one of three columns is named. The upgrade puts y first and
  // adds x and z from the stored meta.
  const body = { viewId: 'v', columns: [{ fieldId: 'y', order: 0, width: 90 }], ...who('a') }
  await journal.append(write('a', { kind: 'view/config', body }))
  expect(await journal.load()).toMatchObject([
    {
      opId: 'new1',
      attempts: 0,
      request: {
        body: { opId: 'new1', updateMask: ['columnOrder', 'columns'], columnOrder: ['y', 'x', 'z'] },
      },
    },
  ])
  // The upgraded write has another opId but the same place in the queue, and by that place the
  // journal links `a` to `new1`.
  expect(journal.resolveOpId('a')).toBe('new1')
})

test('a removed column takes only its own cells along', async () => {
  const { journal } = openJournal()
  await journal.append(cells('both', 'r', { x: 1, y: 1 }))
  await journal.append(cells('only', 'r2', { x: 1 }))
  await send(journal, await journal.append(cells('sent', 'r3', { x: 1 })))
  await journal.append(created('row', 'r4', { x: 1, y: 2 }))
  await journal.append(renamedField('name', 'x'))
  await journal.append(sorted('sort', 'x'))
  // Bringing the field back ends the range of the removal: this entry and those behind it stay
  // untouched, so `after` keeps its value for x.
  await journal.append(write('back', { kind: 'field/restore', body: { fieldId: 'x', ...who('back') } }))
  await journal.append(cells('after', 'r5', { x: 1 }))
  // Only writes with a value for x are given back. The rename and the sort had none, so they are
  // missing here although they leave the queue as well.
  expect(ids(await journal.dropField('x'))).toEqual(['both', 'only', 'sent', 'row'])
  const left = Object.fromEntries((await journal.listAll()).map(entry => [entry.opId, entry]))
  expect(Object.keys(left)).toEqual(['both', 'only', 'sent', 'row', 'back', 'after'])
  expect((left.both.request as RequestOf<'row/update-cells'>).body.changes[0].values).toEqual({ y: 1 })
  expect(left.only).toMatchObject({ status: 'blocked', lastError: 'TARGET_REMOVED' })
  expect((left.row.request as RequestOf<'row/create'>).body.data).toEqual({ y: 2 })
})

test('a server id replaces the local one in waiting writes and in those that still come with it', async () => {
  const { journal, cacheKey } = openJournal()
  const otherTab = openJournal({ cacheKey }).journal
  await journal.append(cells('edit', 'local', { x: 1 }))
  await journal.append(
    write('move', {
      kind: 'row/reorder',
      body: { tableId: 't', rowId: 'r', beforeRowId: 'local', ...who('move') },
    }),
  )
  await journal.remapRowId('local', 'server')
  // This tab was never told of the new id. It finds the rename in the storage when it stores the
  // write.
  await otherTab.append(cells('late', 'local', { y: 1 }))
  const entries = await journal.listAll()
  expect(JSON.stringify(entries)).not.toContain('local')
  expect(entries.map(entry => entry.patch)).toMatchObject([{ rowId: 'server' }, {}, { rowId: 'server' }])
})

test('a renamed column leaves filter values alone', async () => {
  const { journal } = openJournal()
  // The value equals the field id on purpose, so replacing every matching string would show up as
  // a wrong filter.
  const filters = { fieldId: 'x', comparisonOp: 'EQ', value: 'x' }
  await journal.append(
    write('a', { kind: 'view/config', body: { viewId: 'v', updateMask: ['filters'], filters, ...who('a') } }),
  )
  await journal.remapFieldId('x', 'server')
  expect((await journal.listAll())[0]).toMatchObject({
    opId: 'new1',
    request: { body: { opId: 'new1', filters: { fieldId: 'server', value: 'x' } } },
  })
})

test('the native app takes what it can send without knowing new columns', async () => {
  const { journal } = openJournal()
  await journal.append(cells('before', 'r', { x: 1 }))
  await journal.append(madeField('field', 'y'))
  await journal.append(cells('after', 'r2', { x: 1 }))
  await journal.append(sorted('sort', 'x'))
  const handed = await journal.handOff()
  // `after` stays because a field write is ahead of it, though it doesn't touch y. `sort` may
  // pass, being a view write that names only x.
  expect([ids(handed.ops), handed.blocked]).toEqual([['before', 'sort'], true])
  expect(ids((await journal.handOff({ ordered: true })).ops)).toEqual(['field', 'after'])
  const outcomes = [
    { opId: 'before', outcome: 'success' },
    { opId: 'after', outcome: 'failed' },
    { opId: 'unknown', outcome: 'success' },
  ]
  // An opId that isn't in the queue is left out of the result.
  expect(await journal.settleExternal(outcomes)).toEqual({ succeeded: ['before'], failed: ['after'] })
})

test('an old copy of the queue brings nothing back that has left it, also in the list of an earlier build', async () => {
  const { journal, persistence, cacheKey } = openJournal()
  const entries = [
    await journal.append(cells('a', 'r', { x: 1 })),
    await journal.append(cells('b', 'r', { x: 2 })),
  ]
  await journal.settleSuccess(['b'])
  // This is the shape in which the counter itself carries the ids that were replaced. `c` is known
  // from nowhere else.
  const superseded = { c: Date.now() }
  await persistence.commandLog.update('t', 'queue-counter', counter => ({ ...Object(counter), superseded }))
  const next = openJournal({ cacheKey })
  // The first journal moves that list out of the counter when it loads. The second one has to find
  // `c` in its new place.
  for (const journal of [next.journal, openJournal({ cacheKey }).journal]) {
    await journal.load()
    expect(await journal.adopt([...entries, { ...entries[0], opId: 'c' }])).toEqual([])
  }
  // A list that grows would be copied with every edit.
  expect(await next.persistence.commandLog.get('t', 'queue-counter')).toEqual({ seq: 2 })
})

test('adopts the writes of a former key by moving them', async () => {
  const { journal, persistence, cacheKey } = openJournal()
  const former = createOpJournal({ persistence, tableId: 'old', clientId: 'c0' })
  await former.append(cells('a', 'r', { x: 1 }))
  await former.append(deleted('b', 'r2'))
  const orphans = await former.listAll()
  // As orphans, the entries are taken out of the old table in the same step, so no write is ever
  // queued under both keys.
  expect(ids(await journal.adopt(orphans, true))).toEqual(['a', 'b'])
  expect(await journal.adopt(orphans, true)).toEqual([])
  expect(await former.listAll()).toEqual([])
  const reloaded = openJournal({ cacheKey }).journal
  expect(await reloaded.load()).toMatchObject([
    { opId: 'a', seq: 1, tableId: 't', clientId: 'c', request: { body: { clientId: 'c' } } },
    { opId: 'b', seq: 2 },
  ])
})
