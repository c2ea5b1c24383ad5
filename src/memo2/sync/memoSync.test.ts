import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { identity } from '../changeset/pack.ts'
import { MemoSync } from './memoSync.ts'
import type { PadVo, SaveRequest } from './messages.ts'
import { loadPadContent, restoreMemoFromCache } from './openPad.ts'
import { currentText, newPad } from './padState.ts'

const pool = { numToAttrib: {}, nextNum: 0 }
const PAD: PadVo = {
  padId: 'pad',
  headRev: 5,
  baseRev: 5,
  atext: { text: 'ab\n', attribs: '|1+3' },
  apool: pool,
}

let saved: SaveRequest['userChange'][]
let reports: number
let sync: MemoSync

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockReturnValue()
  saved = []
  reports = 0
  sync = new MemoSync({
    save: request => saved.push(request.userChange),
    cacheMemoState: () => reports++,
    show: () => {},
    mayWrite: () => true,
  })
  sync.open(loadPadContent(PAD, 'memo'))
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Types at the start of the text. */
function type(text: string) {
  const length = currentText(sync.state).text.length
  const lines = text === '\n' ? '|1' : ''
  return sync.record(`Z:${length.toString(36)}>${text.length}${lines}+${text.length}$${text}`)
}
const text = () => currentText(sync.state).text
const acknowledge = (newRev: number) => sync.receive({ newRev, padId: 'pad', uniqueId: sync.state.uniqueId })
const otherWrites = (newRev: number, text: string, length: number, padId = 'pad') =>
  sync.receive({ newRev, padId, changeset: `Z:${length}>1+1$${text}`, apool: pool })

test('edits are reported together, and leave together', () => {
  type('x')
  type('y')
  expect(reports).toBe(0)
  vi.advanceTimersByTime(300)
  expect(reports).toBe(1)
  expect(saved).toMatchObject([{ changeset: 'Z:3>2+2$yx', baseRev: 5, padId: 'pad', retry: false }])

  type('z')
  sync.flush()
  expect([reports, saved.length]).toEqual([2, 1])
  vi.advanceTimersByTime(300)
  const [{ uniqueId }] = saved
  acknowledge(6)
  vi.advanceTimersByTime(0)
  expect(saved[1]).toMatchObject({ changeset: 'Z:5>1+1$z', baseRev: 6 })
  expect(saved[1].uniqueId).not.toBe(uniqueId)
})

test('an unanswered change is sent three times, and again when there is new hope', () => {
  type('x')
  vi.advanceTimersByTime(300)
  vi.advanceTimersByTime(10_000)
  expect(saved.map(change => change.retry)).toEqual([false, true, true])
  expect(console.log).toHaveBeenCalledWith('已达到最大重试次数（3次），停止重试')

  for (const hope of [() => type('y'), () => otherWrites(6, 'o', 3), () => sync.resume()]) {
    const before = saved.length
    hope()
    expect(saved.length).toBe(before + 1)
    hope()
    expect(saved.length).toBe(before + 1)
    vi.advanceTimersByTime(10_000)
  }
  expect(new Set(saved.map(change => change.uniqueId)).size).toBe(1)

  // Hope that comes while the last try is still waited for counts, too.
  sync.resume()
  vi.advanceTimersByTime(2500)
  const before = saved.length
  sync.resume()
  expect(saved.length).toBe(before + 1)
})

test('only the answer to the change in flight counts', () => {
  type('x')
  sync.flush()
  sync.receive({ newRev: 6, uniqueId: 'another' })
  sync.receive({ newRev: 4 })
  sync.receive({ newRev: 6, padId: 'another pad' })
  expect(sync.state).toMatchObject({ baseRev: 5, submittedCs: 'Z:3>1+1$x' })
  acknowledge(6)
  expect(sync.state).toMatchObject({ baseRev: 6, submittedCs: undefined, baseAText: { text: 'xab\n' } })
})

test('repeated changes of others are ignored, early ones wait for the missing ones', () => {
  otherWrites(7, 'b', 4)
  expect(text()).toBe('ab\n')
  otherWrites(6, 'a', 3)
  otherWrites(6, 'a', 3)
  expect(text()).toBe('baab\n')
  expect(sync.state.baseRev).toBe(7)
})

test('a missing change is asked for with an empty one', () => {
  otherWrites(7, 'b', 4)
  vi.advanceTimersByTime(300)
  expect(saved).toMatchObject([{ changeset: 'Z:3>0$', baseRev: 5 }])
})

test('where two write at one place, the order follows what was already sent', () => {
  type('p')
  otherWrites(6, 'o', 3)
  expect(text()).toBe('poab\n')
  sync.flush()
  otherWrites(7, 'o', 4)
  expect(text()).toBe('opoab\n')
})

test('nothing of a memo that was left reaches the next one', () => {
  let memo: Parameters<ConstructorParameters<typeof MemoSync>[0]['save']>[1] | undefined
  sync = new MemoSync({
    save: (_request, from) => {
      memo = from
    },
    cacheMemoState: () => reports++,
    show: () => {},
    mayWrite: () => true,
  })
  sync.open(loadPadContent(PAD, 'memo'))
  type('x')
  sync.flush()
  const { uniqueId } = sync.state
  type('y')
  reports = 0
  sync.open(loadPadContent({ ...PAD, padId: 'second' }, 'memo 2'))
  expect(reports).toBe(1)
  expect(memo!.isMeantBy({})).toBe(false)
  memo!.onAnswer({ id: 'memo', padId: 'pad' })
  type('z')
  sync.flush()
  sync.receive({ newRev: 6, uniqueId })
  expect(sync.state).toMatchObject({ id: 'memo 2', padId: 'second', submittedCs: 'Z:3>1+1$z' })
})

test('a new memo is saved once it holds something', () => {
  sync.open(newPad())
  expect(type(' ')).toBe(false)
  expect(type('\n')).toBe(false)
  vi.advanceTimersByTime(1000)
  expect([reports, saved.length]).toEqual([0, 0])
  expect(type('a')).toBe(true)
  vi.advanceTimersByTime(300)
  expect(saved).toMatchObject([{ changeset: 'Z:1>3|1+2+1$a\n ', baseRev: 0, padId: '' }])
  sync.receive({ newRev: 9, padId: 'made', uniqueId: saved[0].uniqueId })
  expect(sync.state).toMatchObject({ baseRev: 9, padId: 'made', submittedCs: undefined })
})

test('a memo that the app opens without its id is none that has to be filled first', () => {
  sync.open(loadPadContent(PAD, ''))
  expect(sync.record('Z:3<1-1$')).toBe(true)
})

test('a table alone is worth a first save', () => {
  sync.open(newPad())
  sync.state.globalApool.put('table-col', '{}')
  expect(type('\n')).toBe(true)
})

test('a memo comes back from the cache with all that was not saved', () => {
  const cached = { ...PAD, submittedCs: 'Z:3>1+1$s', composedChangeset: 'Z:4>1+1$p', uniqueId: 'known' }
  sync.open(restoreMemoFromCache(cached, 'memo'))
  sync.sendLeftovers()
  expect(text()).toBe('psab\n')
  vi.advanceTimersByTime(5000)
  expect(saved).toMatchObject([{ changeset: 'Z:3>1+1$s', uniqueId: 'known', retry: true }])
  acknowledge(6)
  vi.advanceTimersByTime(0)
  expect(saved[1]).toMatchObject({ changeset: 'Z:4>1+1$p', baseRev: 6 })
})

test('a memo that the app saves itself is reported only', () => {
  sync.open(loadPadContent(PAD, 'memo'), { manualSave: true })
  type('x')
  vi.advanceTimersByTime(300)
  expect([reports, saved.length]).toEqual([1, 0])
})

test('revisions that contradict each other are read as the app means them', () => {
  const odd = { ...PAD, headRev: 7, baseRev: 0 }
  expect(loadPadContent(odd, '').baseRev).toBe(0)
  expect(restoreMemoFromCache({ ...odd, composedChangeset: identity(3) }, '').baseRev).toBe(7)
})
