import 'fake-indexeddb/auto'
import fc from 'fast-check'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import { createOpJournal, type NewWrite } from '../journal/opJournal.ts'
import type { GridRequest } from '../model/request.ts'
import { createIdbPersistence } from '../storage/persistence.ts'
import {
  cells,
  created,
  deleted,
  madeField,
  moved,
  removedField,
  renamedField,
  sorted,
  write,
} from '../testing/writesForTests.ts'
import { createDispatchLedger, isReceiptComplete, type ServerAnswer } from './dispatchLedger.ts'
import { createFlusher, type FlusherOptions } from './flusher.ts'

let accounts = 0
const newAccount = () => `flush-${++accounts}`

/** A page with a journal and a flusher; `answer` plays the server. */
function openPage(
  answer: (request: GridRequest) => ServerAnswer | Promise<ServerAnswer>,
  { cacheKey = newAccount(), ...options }: Partial<FlusherOptions> & { cacheKey?: string } = {},
) {
  const persistence = createIdbPersistence({ cacheKey })
  const clock = { now: 1_000_000 }
  const now = () => clock.now
  const journal = createOpJournal({ persistence, tableId: 't', clientId: 'c', now })
  const dispatchLedger = createDispatchLedger(persistence, 't', { accepts: isReceiptComplete })
  const sent: string[] = []
  const api = {
    async send(request: GridRequest) {
      sent.push(request.body.opId)
      return answer(request)
    },
  }
  const flusher = createFlusher({ journal, api, dispatchLedger, now, ...options })
  const append = async (...writes: NewWrite[]) => {
    for (const each of writes) await journal.append(each)
  }
  return { journal, flusher, dispatchLedger, clock, sent, append, cacheKey }
}

const done = (data: unknown = null): ServerAnswer => ({ code: 0, msg: 'ok', data })
function accepted({ kind, body }: GridRequest): ServerAnswer {
  if (kind === 'row/create') return done({ rowId: body.rowId, rev: 1, sortKey: 'm' })
  if (kind === 'row/update-cells') return done(body.changes.map(({ rowId }) => ({ rowId, rev: 2 })))
  return done(kind === 'field/create' ? { ...body } : null)
}
const statuses = async (journal: ReturnType<typeof openPage>['journal']) =>
  (await journal.listAll()).map(({ opId, status }) => `${opId} ${status}`)

afterEach(() => vi.restoreAllMocks())

test('sends everything once and in its order, what is independent side by side', async () => {
  let underWay = 0
  let most = 0
  const page = openPage(async request => {
    most = Math.max(most, ++underWay)
    await new Promise(setImmediate)
    underWay--
    return accepted(request)
  })
  await page.append(created('a', 'r'), created('b', 'r2'), madeField('c', 'x'))
  await page.append(...Array.from({ length: 9 }, (_, place) => cells(`d${place}`, `old${place}`, { x: 1 })))
  const result = await page.flusher.flush()
  expect(result.units.every(outcome => outcome.kind === 'ok')).toBe(true)
  expect(page.sent.slice(0, 3)).toEqual(['a', 'b', 'c'])
  expect(new Set(page.sent).size).toBe(12)
  expect(most).toBe(6)
  expect(await page.journal.listAll()).toEqual([])
  expect((await page.dispatchLedger.read()).records).toEqual([])
})

test('rows that are deleted again while others are sent never leave, as after undoing a paste', async () => {
  const rows = ['a', 'b', 'c', 'd']
  const page = openPage(async request => {
    if (page.sent.length === 1) {
      await page.append(...rows.map(row => deleted(`no ${row}`, row)))
      void page.flusher.flush()
    }
    return accepted(request)
  })
  await page.append(...rows.map(row => created(row, row)))
  await page.flusher.flush()
  expect(page.sent).toEqual(['a', 'no a'])
  expect(await page.journal.listAll()).toEqual([])
})

test('nothing leaves under an account that took over while it was being prepared', async () => {
  const cacheKey = newAccount()
  let authorized = true
  const dispatchLedger = createDispatchLedger(createIdbPersistence({ cacheKey }), 't', {
    authorized: () => authorized,
  })
  const page = openPage(accepted, { cacheKey, dispatchLedger })
  const { claim } = page.journal
  page.journal.claim = async dispatch => {
    const isClaimed = await claim(dispatch)
    authorized = false
    return isClaimed
  }
  await page.append(cells('edit', 'r', { x: 1 }), created('row', 'r2'))
  await page.flusher.flush()
  expect(page.sent).toEqual([])
  expect(await statuses(page.journal)).toEqual(['edit pending', 'row pending'])
})

test('what may have left is frozen as the host reads it, also an edit', async () => {
  const page = openPage(() => Promise.reject(new Error('lost')))
  await page.append(cells('a', 'r', { x: 1 }), cells('b', 'r', { y: 2 }))
  await page.flusher.flush()
  const { records } = await page.dispatchLedger.read()
  expect(records).toMatchObject([
    { lane: 'data', covers: ['a', 'b'], unit: { rowId: 'r', minted: true, covers: ['a', 'b'] } },
  ])
  // One request for both: neither has an attempt of its own.
  expect((await page.journal.listAll()).map(entry => entry.cellAttempt)).toEqual([undefined, undefined])
})

describe('the answer decides what becomes of a write', () => {
  test.each<[string, NewWrite, ServerAnswer, string, string[]]>([
    [
      'refused edit',
      cells('a', 'r', { x: 1 }),
      { code: 40300, msg: 'no', data: null },
      'terminal',
      ['a blocked'],
    ],
    ['refused column name', renamedField('a', 'x'), { code: 40000, msg: 'no', data: null }, 'terminal', []],
    [
      'expired token',
      cells('a', 'r', { x: 1 }),
      { code: 40100, msg: '', data: null },
      'transient',
      ['a pending'],
    ],
    ['failing server', moved('a', 'r'), { code: 50000, msg: '', data: null }, 'transient', ['a pending']],
    ['column that is gone already', removedField('a', 'x'), { code: 40400, msg: '', data: null }, 'ok', []],
    [
      'colliding view write',
      sorted('a', 'x'),
      { code: 40000, msg: 'Retry later', data: null },
      'transient',
      ['a pending'],
    ],
    ['view without right', sorted('a', 'x'), { code: 40300, msg: 'no', data: null }, 'terminal', []],
    ['repeated creation', created('a', 'r'), done(), 'ok-needs-resync', []],
    ['edit that stored nothing', cells('a', 'r', { x: 1 }), done([]), 'ok-needs-resync', []],
  ])('%s', async (_name, change, answer, kind, left) => {
    const page = openPage(() => answer)
    await page.append(change)
    const result = await page.flusher.flush()
    expect(result.units.map(outcome => outcome.kind)).toEqual([kind])
    expect(result.needsResync).toBe(kind === 'ok-needs-resync')
    expect(await statuses(page.journal)).toEqual(left)
  })
})

test('a lost answer is asked for again with the very same request', async () => {
  const requests: GridRequest[] = []
  const page = openPage(request => {
    requests.push(request)
    if (requests.length === 1) throw new Error('link lost')
    return accepted(request)
  })
  await page.append(created('a', 'r', { x: 1 }), cells('b', 'r', { x: 2 }))
  await page.flusher.flush()
  await page.append(cells('c', 'r', { x: 3 }))
  page.clock.now += 1000
  await page.flusher.flush()
  expect(requests).toHaveLength(3)
  expect(requests[1]).toEqual(requests[0])
  expect(requests[2].body.opId).toBe('c')
})

test('a new column waits for the one before it', async () => {
  const page = openPage(request => {
    if (page.sent.length === 1) throw new Error('offline')
    return accepted(request)
  })
  await page.append(madeField('a', 'x'))
  await page.flusher.flush()
  await page.append(madeField('b', 'y'))
  await page.flusher.flush()
  page.clock.now += 1000
  await page.flusher.flush()
  expect(page.sent).toEqual(['a', 'a', 'b'])
})

test('an answer that was stored before a crash settles without asking again', async () => {
  const cacheKey = newAccount()
  const dying = openPage(accepted, {
    cacheKey,
    beforeUnitSettled: () => new Promise(() => {}),
  })
  await dying.append(created('a', 'r'))
  void dying.flusher.flush()
  await expect.poll(() => dying.dispatchLedger.read()).toMatchObject({ records: [{ response: { code: 0 } }] })

  const next = openPage(accepted, { cacheKey })
  await next.journal.load()
  const { units } = await next.flusher.flush()
  expect(units).toMatchObject([{ kind: 'ok', data: { rowId: 'r' } }])
  expect(next.sent).toEqual([])
  expect(await next.journal.listAll()).toEqual([])
})

test('what the server has is never put into another form, even when its answer can’t be stored', async () => {
  const page = openPage(accepted, {
    beforeUnitSettled() {
      throw new Error('no room')
    },
  })
  await page.append(created('a', 'r'), cells('b', 'r', { x: 1 }))
  const entries = await page.journal.listAll()
  await expect(page.flusher.flush()).rejects.toThrow('no room')
  // Another tab that had planned to send the same entries comes too late, also when a page was opened meanwhile.
  const claimLate = () => page.journal.claim({ request: created('c', 'r').request, entries }, 2e6)
  expect(await claimLate()).toBe(false)
  await page.journal.load()
  expect(await claimLate()).toBe(false)
})

test('stops at once when nobody answers', async () => {
  const page = openPage(() => {
    throw new Error('offline')
  })
  await page.append(...Array.from({ length: 50 }, (_, place) => cells(`a${place}`, `r${place}`, { x: 1 })))
  await page.flusher.flush()
  expect(page.sent).toHaveLength(6)
})

test('requests that would wait for each other are sent one by one', async () => {
  const page = openPage(accepted)
  await page.append(madeField('a', 'x'), cells('b', 'r', { x: 1 }), renamedField('c', 'x'))
  await page.flusher.flush()
  expect(page.sent).toEqual(['a', 'b', 'c'])
})

test('a write of a newer build stays until a build comes that can send it', async () => {
  const page = openPage(accepted)
  await page.append(write('a', { kind: 'row/paint', body: { opId: 'a', clientId: 'c' } } as never))
  await page.flusher.flush()
  expect(await statuses(page.journal)).toEqual(['a blocked'])
  expect((await page.journal.load())[0].status).toBe('pending')
})

test('pauses, and keeps the configuration of a view back', async () => {
  const page = openPage(accepted)
  await page.append(sorted('a', 'x'), deleted('b', 'r'))
  const resume = page.flusher.pause()
  expect(await page.flusher.flush()).toEqual({ units: [], cancelled: [], needsResync: false })
  resume()
  const release = page.flusher.holdView('v')
  await page.flusher.flush()
  expect(page.sent).toEqual(['b'])
  release()
  await page.flusher.waitForView('v')
  await page.flusher.flush()
  expect(page.sent).toEqual(['b', 'a'])
})

/** Applies a request once, whatever its answer comes to, and repeats the answer to a repetition. */
function createServer() {
  const rows = new Map<string, Record<string, unknown>>()
  const answers = new Map<string, ServerAnswer>()
  const faults: string[] = []
  return {
    rows,
    faults,
    answer(request: GridRequest): ServerAnswer {
      const { kind, body } = request
      const known = answers.get(body.opId)
      if (known) return known
      if (kind === 'row/create') {
        if (rows.has(body.rowId)) faults.push(`${body.rowId} is made twice`)
        rows.set(body.rowId, { ...body.data })
      } else if (kind === 'row/update-cells') {
        for (const { rowId, values } of body.changes) {
          if (rows.has(rowId)) Object.assign(rows.get(rowId)!, values)
          else faults.push(`${rowId} isn't there yet`)
        }
      } else if (kind === 'row/delete') for (const rowId of body.rowIds) rows.delete(rowId)
      const answer = accepted(request)
      answers.set(body.opId, answer)
      return answer
    },
  }
}

test('whatever fails on the way, the server ends with what people did, each thing once', async () => {
  const row = fc.constantFrom('r1', 'r2', 'r3')
  const step = fc.oneof(
    {
      weight: 6,
      arbitrary: fc.record({ do: fc.constant('edit' as const), row, field: fc.constantFrom('x', 'y') }),
    },
    { weight: 2, arbitrary: fc.record({ do: fc.constant('delete' as const), row }) },
    { weight: 4, arbitrary: fc.record({ do: fc.constantFrom('flush' as const, 'flushLater' as const) }) },
    {
      weight: 2,
      arbitrary: fc.record({ do: fc.constantFrom('kill' as const, 'otherTab' as const, 'full' as const) }),
    },
  )
  const link = fc.infiniteStream(fc.constantFrom('answer', 'answer', 'lost request', 'lost answer', 'error'))
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 40, size: 'max' }), link, async (steps, links) => {
      const cacheKey = newAccount()
      const server = createServer()
      let isMended = false
      const answer = (request: GridRequest) => {
        const fate = isMended ? 'answer' : links.next().value
        if (fate === 'lost request') throw new Error(fate)
        if (fate === 'error') return { code: 50000, msg: fate, data: null }
        const reply = server.answer(request)
        if (fate === 'lost answer') throw new Error(fate)
        return reply
      }
      let time = 1_000_000
      const open = () => {
        const page = openPage(answer, { cacheKey, now: () => time })
        page.clock.now = time
        return page
      }
      let tab = open()
      const other = open()
      const expected = new Map<string, Record<string, unknown>>()
      const removed = new Map<string, Record<string, unknown>>()
      const unfinished: Promise<unknown>[] = []
      let count = 0
      const append = async (change: NewWrite) => {
        try {
          await tab.journal.append(change)
          return true
        } catch {
          return false
        }
      }
      for (const each of steps) {
        const opId = `op${++count}`
        time += 500
        tab.clock.now = other.clock.now = time
        if (each.do === 'edit') {
          // A deleted row comes back as it was.
          const data = { ...removed.get(each.row) }
          if (!expected.has(each.row) && (await append(created(`new${opId}`, each.row, { ...data }))))
            expected.set(each.row, data)
          if (expected.has(each.row) && (await append(cells(opId, each.row, { [each.field]: count })))) {
            expected.get(each.row)![each.field] = count
          }
        } else if (each.do === 'delete') {
          const before = expected.get(each.row)
          if (before && (await append(deleted(opId, each.row)))) {
            removed.set(each.row, before)
            expected.delete(each.row)
          }
        } else if (each.do === 'flush') await tab.flusher.flush().catch(() => {})
        else if (each.do === 'flushLater') unfinished.push(tab.flusher.flush().catch(() => {}))
        else if (each.do === 'otherTab') unfinished.push(other.flusher.flush().catch(() => {}))
        else if (each.do === 'kill') {
          tab.flusher.pause(true)
          tab = open()
          // A page that can't open its table tries again.
          for (let isOpen = false; !isOpen; )
            isOpen = await tab.journal.load().then(
              () => true,
              () => false,
            )
        } else {
          vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
            throw new DOMException('No room', 'QuotaExceededError')
          })
        }
      }
      vi.restoreAllMocks()
      await Promise.all(unfinished)
      isMended = true
      for (let round = 0; round < 3; round++) {
        time += 100_000
        tab.clock.now = time
        await tab.flusher.flush()
      }
      expect(server.faults).toEqual([])
      expect(server.rows).toEqual(expected)
      expect(await tab.journal.listAll()).toEqual([])
      expect((await tab.dispatchLedger.read()).records).toEqual([])
    }),
    randomRuns(200),
  )
}, 60_000)
