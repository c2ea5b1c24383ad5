import { afterEach, expect, test, vi } from 'vitest'
import { startDevMemoryWatch } from './heapWatch.ts'
import { clearGridTrace, dumpGridTrace } from './trace.ts'

const MB = 1_048_576

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('tells of memory that only grows, and once of memory that nears its end', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const memory = { usedJSHeapSize: 100 * MB, totalJSHeapSize: 200 * MB, jsHeapSizeLimit: 1000 * MB }
  vi.stubGlobal('performance', { memory })
  clearGridTrace()
  const stop = startDevMemoryWatch()
  const told = (event: string) => dumpGridTrace().filter(line => line.includes(event)).length
  const grow = (megabytes: number, samples: number) => {
    for (let sample = 0; sample < samples; sample++) {
      memory.usedJSHeapSize += megabytes * MB
      vi.advanceTimersByTime(5000)
    }
  }
  grow(10, 12)
  grow(-5, 1)
  expect(told('mem:持续上涨')).toBe(0)
  grow(10, 13)
  expect(told('mem:持续上涨')).toBe(1)
  grow(600, 1)
  grow(1, 3)
  expect(told('mem:逼近上限')).toBe(1)
  grow(-600, 1)
  grow(600, 1)
  expect(told('mem:逼近上限')).toBe(2)
  stop()
  grow(-600, 1)
  grow(600, 1)
  expect(told('mem:逼近上限')).toBe(2)
})
