/*
 * Checks canvas sizes for a screen ratio of 3, and the zoom tiers on both sides of their borders.
 */
import { expect, test } from 'vitest'
import { calculatePixelRatio, quantizeZoom } from './pixelBudget.ts'

// At tier 3 the wish is 3 × 3 = 9, but 12 × 1024 × 1024 pixels over 390 × 551 allow about 7.65,
// which gives a width of 2984.
test.each([
  ["a phone's page", { width: 390, height: 551 }, 1, [1170, 1653]],
  ["a phone's page at tier 2", { width: 390, height: 551 }, 2, [2340, 3306]],
  ["a phone's page at tier 3, at the limit", { width: 390, height: 551 }, 3, [2984, 4216]],
  ['a wide page, at the limit', { width: 1000, height: 1414 }, 1, [2109, 2982]],
])('the canvas of %s matches the screen within its budget', (_name, viewport, tier, pixels) => {
  const ratio = calculatePixelRatio(viewport, tier, 3)
  expect([Math.floor(viewport.width * ratio), Math.floor(viewport.height * ratio)]).toEqual(pixels)
})

test('a page without area and a screen without a ratio count as plain', () => {
  expect(calculatePixelRatio({ width: 0, height: 500 }, 2, 0)).toBe(2)
})

test('a zoom changes the tier above 1.25 and above 2.5', () => {
  expect([1, 1.25, 1.3, 2.5, 2.6].map(quantizeZoom)).toEqual([1, 1, 2, 2, 3])
})
