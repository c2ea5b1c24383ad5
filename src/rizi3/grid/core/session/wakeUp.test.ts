/*
 * Checks when an alarm of createWakeUp rings if its timer and the clock disagree: fake timers and
 * a clock set by hand move apart, and each flush notes the clock's time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JournalEntry } from '../model/journalEntry.ts'
import { createWakeUp } from './wakeUp.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/** A write that may be tried again in a second, by a clock that doesn't go with the timers. */
function waitForRetry() {
  const clock = { time: 0 }
  const ops = [{ status: 'pending', nextRetryAt: 1000 } as JournalEntry]
  const flushedAt: number[] = []
  const wakeUp = createWakeUp({
    flush: () => flushedAt.push(clock.time),
    catchUp() {},
    now: () => clock.time,
  })
  wakeUp.plan(ops)
  return { clock, flushedAt, planAgain: () => wakeUp.plan(ops) }
}

test('an alarm that is late is not put off by what happens meanwhile', () => {
  const { clock, flushedAt, planAgain } = waitForRetry()
  clock.time = 1005
  // At 1005 the write looks like one that another page has taken, which gives a later time; the
  // alarm for 1000 must stay.
  planAgain()
  vi.advanceTimersByTime(1000)
  expect(flushedAt).toEqual([1005])
})

test('an alarm that is early waits until the write is due', () => {
  const { clock, flushedAt } = waitForRetry()
  clock.time = 999
  // One millisecond is left, so the alarm is set anew instead of flushing.
  vi.advanceTimersByTime(1000)
  clock.time = 1000
  vi.advanceTimersByTime(1)
  expect(flushedAt).toEqual([1000])
})
