/*
 * Checks that hours appear in a duration of more than an hour, and that a range without a start is
 * empty.
 */
import { expect, test } from 'vitest'
import { formatDuration, formatTimeRange } from './time.ts'

test('times read like a clock', () => {
  expect([5, 768, 3768].map(formatDuration)).toEqual(['00:05', '12:48', '1:02:48'])
  const start = new Date(2026, 11, 18, 10, 2).getTime()
  expect(formatTimeRange(start, start + 42 * 60_000, 'en')).toBe('Dec 18, 10:02 – 10:44')
  expect(formatTimeRange(null, null, 'en')).toBe('')
})
