import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import { after, append, before, between, compareRows, RANK_INITIAL, rankAt } from './sortKeys.ts'

test('rows stay where people put them, whatever they insert, append or put first', () => {
  fc.assert(
    fc.property(fc.array(fc.nat(), { maxLength: 300, size: 'max' }), places => {
      const keys: string[] = []
      for (const place of places) {
        const at = place % (keys.length + 1)
        const key = keys.length ? between(keys[at - 1] ?? null, keys[at] ?? null) : append(null)
        expect(key).toBeTruthy()
        keys.splice(at, 0, key!)
      }
      expect([...keys].sort()).toEqual(keys)
      expect(new Set(keys).size).toBe(keys.length)
    }),
    randomRuns(100),
  )
})

test('appended rows keep short keys, also after a new ranking of the whole table', () => {
  let last = rankAt(19_999, 20_000)
  expect(rankAt(0, 20_000) < rankAt(1, 20_000)).toBe(true)
  for (let count = 0; count < 20_000; count++) {
    const next: string = append(last)!
    expect(next > last).toBe(true)
    last = next
  }
  expect(last.length).toBe(RANK_INITIAL.length)
})

test.each([
  ['b', 'a'],
  ['a', 'a'],
  ['a', 'a0'],
])('no key fits between %s and %s', (low, high) => expect(between(low, high)).toBeNull())

test('keys of another maker are respected', () => {
  fc.assert(
    fc.property(fc.string({ minLength: 1 }), fc.string({ minLength: 1 }), (one, other) => {
      const [low, high] = one < other ? [one, other] : [other, one]
      const middle = between(low, high)
      const next = after(high)
      const previous = before(low)
      if (middle !== null) expect(low < middle && middle < high).toBe(true)
      if (next !== null) expect(next > high).toBe(true)
      if (previous !== null) expect(previous < low).toBe(true)
    }),
    randomRuns(100),
  )
})

test('equal keys order by row id, and capitals are not letters of a language', () => {
  const rows = [
    { rowId: 'x' },
    { rowId: 'b', sortKey: 'a' },
    { rowId: 'a', sortKey: 'a' },
    { rowId: 'c', sortKey: 'B' },
  ]
  expect(rows.sort(compareRows).map(row => row.rowId)).toEqual(['c', 'a', 'b', 'x'])
})
