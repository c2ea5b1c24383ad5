import { expect, test, vi } from 'vitest'
import { configureGrid, getRuntime } from './runtime.ts'
import { clearGridTrace, dumpGridTrace, formatTraceValue, gridTrace } from './trace.ts'

test('hooks join those of earlier calls, and getters follow the account', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  let account = 'ada'
  configureGrid({
    fields: { PERCENT: {}, USER: {} },
    get cacheKey() {
      return account
    },
  })
  configureGrid({ onError: () => {} })
  account = 'bob'
  expect(getRuntime().cacheKey).toBe('bob')
  expect(Object.keys(getRuntime().fields!)).toEqual(['PERCENT', 'USER'])
  await vi.waitFor(() => expect(warn.mock.calls).toEqual([[expect.stringContaining('"PERCENT"')]]))
})

test.each([
  [[1, 2, 3, 4, 5, 6, 7], '[1,2,3,4,5,6,…]'],
  [{ a: 1, b: { c: 2 }, d: [1, 2] }, '{a=1 b={1键} d=[2项]}'],
  [undefined, '-'],
  [new TypeError('no'), 'TypeError: no'],
])('a trace shows %j as %s', (value, text) => expect(formatTraceValue(value)).toBe(text))

test('the trace keeps the newest lines', () => {
  clearGridTrace()
  for (let count = 1; count <= 9000; count++) gridTrace('paint:diff', { 行: count })
  const lines = dumpGridTrace()
  expect(lines.at(-1)).toMatch(/ paint:diff 行=9000$/)
  expect(lines.length).toBeLessThan(3000)
})
