import { expect, test } from 'vitest'
import { fitViewTabs } from './fitViewTabs.ts'

const ids = ['a', 'b', 'c', 'd', 'e']

test.each([
  ['all when there is room', 'a', 600, { ids, overflow: false }],
  ['the first ones', 'a', 300, { ids: ['a', 'b'], overflow: true }],
  ['the active one in place of the last', 'd', 300, { ids: ['a', 'd'], overflow: true }],
  ['the active one however narrow it is', 'c', 50, { ids: ['c'], overflow: true }],
])('shows %s', (_name, active, width, expected) => {
  const widths = ids.map(() => 100)
  expect(fitViewTabs(ids, active, widths, width, 40, 0)).toEqual(expected)
})
