import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { throttle } from './throttle.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('runs at once, then once for everything asked for during the pause', () => {
  const run = vi.fn()
  const throttled = throttle(run, 100)
  throttled()
  expect(run).toHaveBeenCalledTimes(1)
  throttled()
  throttled()
  vi.advanceTimersByTime(99)
  expect(run).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1)
  expect(run).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(300)
  expect(run).toHaveBeenCalledTimes(2)
})
