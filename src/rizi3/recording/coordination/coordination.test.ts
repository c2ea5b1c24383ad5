/*
 * Checks how pages agree on who records and how the host waits before it quits, with fake timers
 * and a test browser in place of the real one. The set held stands for the browser's locks: adding
 * a name acts as another tab that holds it, and clearing it acts as owners that are gone.
 * Advancing by 0 ms lets pending promises run on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { openTestBrowser } from '../../testing/testMeeting.ts'
import { SETTINGS } from '../settings.ts'
import { registerQuitHandshake } from './quitHandshake.ts'
import { SharedStateClaim } from './sharedState.ts'
import { tabRecordingLock } from './tabRecordingLock.ts'

let held: Set<string>

beforeEach(() => {
  vi.useFakeTimers()
  held = openTestBrowser().held
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test('one page records at a time, and a release during the request gives the lock back', async () => {
  // A second request from the same page succeeds, too.
  const both = [tabRecordingLock.acquire(), tabRecordingLock.acquire()]
  expect(await Promise.all(both)).toEqual([true, true])
  tabRecordingLock.release()
  await vi.advanceTimersByTimeAsync(0)
  const late = tabRecordingLock.acquire()
  // Released before the request has been answered, so that resolves to false.
  tabRecordingLock.release()
  expect(await late).toBe(false)
  await vi.advanceTimersByTimeAsync(0)
  held.add('orvik-memo-recording-tab')
  expect(await tabRecordingLock.acquire()).toBe(false)
})

test('a slot is free again when its owner is gone, not when it is slow', async () => {
  const owner = new SharedStateClaim('slot', 'a')
  const other = new SharedStateClaim('slot', 'b')
  expect([owner.claim('x'), other.claim('y')]).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(other.value).toBe('x')
  // A tab in the background: its timers have stopped, and it still holds its lock.
  clearInterval((owner as unknown as { heartbeat: number }).heartbeat)
  // Without a heartbeat for twice the stale time, the slot stays taken, because the lock still
  // stands.
  await vi.advanceTimersByTimeAsync(SETTINGS.heartbeat.stale * 2)
  expect(other.value).toBe('x')
  held.clear()
  await vi.advanceTimersByTimeAsync(SETTINGS.heartbeat.stale * 2)
  expect(other.value).toBeNull()
  expect(other.claim('y')).toBe(true)
  for (const claim of [owner, other]) claim.dispose()
})

test('the host waits for one preparation for each time that it wants to quit', async () => {
  const emit = vi.spyOn(hostBus, 'emit')
  const on = vi.spyOn(hostBus, 'on')
  const prepare = vi.fn()
  const end = registerQuitHandshake(prepare)
  // Registration emits the token, and the handler is taken from the spy to call it directly.
  const { token } = emit.mock.lastCall![1] as { token: string }
  const ask = on.mock.lastCall![1] as (request: object) => void
  // Request 1 comes twice: it is prepared once and answered twice. The one with a foreign token
  // gets no answer.
  for (const requestId of ['1', '1', '2']) ask({ token, requestId })
  ask({ token: 'other', requestId: '3' })
  await vi.advanceTimersByTimeAsync(0)
  expect(prepare).toHaveBeenCalledTimes(2)
  const answers = emit.mock.calls.filter(([event]) => event === 'memo:recording:quit-complete')
  expect(answers.map(([, answer]) => answer)).toEqual(
    ['1', '1', '2'].map(requestId => ({ requestId, token, ok: true })),
  )
  end()
  expect(emit.mock.lastCall![1]).toEqual({ token, enabled: false })
})
