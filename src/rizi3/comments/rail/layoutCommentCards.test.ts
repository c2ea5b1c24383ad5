import { expect, test } from 'vitest'
import { layoutCommentCards } from './layoutCommentCards.ts'

test('comments beside the text make room for the one in use', () => {
  const cards = [
    { id: 'a', anchorY: 0, height: 50, order: 0 },
    { id: 'b', anchorY: 20, height: 50, order: 1 },
    { id: 'c', anchorY: 20, height: 50, order: 0 },
  ]
  expect(Object.fromEntries(layoutCommentCards(cards))).toEqual({ a: 0, c: 58, b: 116 })
  expect(Object.fromEntries(layoutCommentCards(cards, 'b'))).toEqual({ b: 20, c: -38, a: -96 })
})
