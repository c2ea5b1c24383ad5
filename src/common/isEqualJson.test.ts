import { expect, test } from 'vitest'
import { isEqualJson } from './isEqualJson.ts'

test.each<[unknown, unknown, boolean]>([
  [{ a: 1, b: [{ c: null }] }, { b: [{ c: null }], a: 1 }, true],
  [{ a: undefined }, {}, true],
  [{ a: null }, {}, false],
  [[1, 2], [1], false],
  [[], {}, false],
  ['1', 1, false],
])('%j and %j are the same: %s', (one, other, isSame) => expect(isEqualJson(one, other)).toBe(isSame))
