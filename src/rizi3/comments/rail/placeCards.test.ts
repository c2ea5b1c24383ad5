import { expect, test } from 'vitest'
import { HEADER_HEIGHT, placeCards, scrollToCard } from './placeCards.ts'

const cards = (count: number, anchorY: (at: number) => number) =>
  Array.from({ length: count }, (_, at) => ({ id: String(at), anchorY: anchorY(at), height: 100, order: at }))

test.each([
  ['the last of many on one line', cards(200, () => 300), 199, 300],
  ['one in the middle of a full memo', cards(200, at => at * 20), 100, 2000],
  ['one on the first line, which would lie under the header', cards(3, () => 10), 2, HEADER_HEIGHT],
])('the open card stands beside its text: %s', (_which, all, open, top) => {
  const tops = placeCards(all, String(open))
  expect(tops.get(String(open))).toBe(top)
  const inOrder = all.map(({ id }) => tops.get(id)!)
  expect(inOrder.slice(1).every((each, at) => each - inOrder[at] >= 100)).toBe(true)
})

test('without an open card, the first one stands below the header', () => {
  expect([
    ...placeCards(
      cards(2, () => 0),
      null,
    ).values(),
  ]).toEqual([44, 156])
})

test.each([
  ['in sight', 300, 100, 0],
  ['above', -200, 100, -344],
  ['under the header', 110, 100, -34],
  ['below', 1000, 100, 312],
  ['half below', 750, 100, 62],
  ['higher than the page', 200, 900, 56],
])('scrolls to an open card that is %s', (_where, top, height, by) => {
  expect(scrollToCard({ top, height }, { top: 100, bottom: 800 })).toBe(by)
})
