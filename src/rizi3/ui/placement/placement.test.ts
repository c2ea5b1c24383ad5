import { expect, test } from 'vitest'
import { computePlacement } from './placement.ts'

const viewport = { width: 800, height: 600 }
const anchor = (x: number, y: number) => ({ x, y, width: 100, height: 20 })

test.each([
  ['below, left edges aligned', anchor(50, 50), { width: 200, height: 100 }, { left: 50, top: 74 }],
  [
    'right edges aligned at the right edge',
    anchor(690, 50),
    { width: 200, height: 100 },
    { left: 590, top: 74 },
  ],
  [
    'above where it would hang out below',
    anchor(50, 500),
    { width: 200, height: 300 },
    { left: 50, top: 196 },
  ],
  [
    'clamped where it hangs out a little',
    anchor(50, 500),
    { width: 200, height: 80 },
    { left: 50, top: 512 },
  ],
  [
    'at the margin when wider than the window',
    anchor(50, 50),
    { width: 900, height: 100 },
    { left: 8, top: 74 },
  ],
])('a popover stands %s', (_name, at, size, expected) => {
  expect(computePlacement(at, size, viewport)).toMatchObject(expected)
})

test('a popover that grows keeps its side', () => {
  const { side } = computePlacement(anchor(50, 300), { width: 200, height: 100 }, viewport)
  const grown = computePlacement(anchor(50, 300), { width: 200, height: 290 }, viewport, { lockedSide: side })
  expect(side.vertical).toBe('below')
  expect(grown).toMatchObject({ top: 302, side })
})
