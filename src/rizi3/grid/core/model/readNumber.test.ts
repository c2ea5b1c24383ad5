import { expect, test } from 'vitest'
import { readNumber } from './readNumber.ts'

test.each([
  [' 42 ', 42],
  ['-1,234,567.5', -1234567.5],
  ['1 200', 1200],
  ['１２', 12],
  ['45 %', 0.45],
  ['$1,250.00', 1250],
  ['-€ 12.5', -12.5],
  ['￥1,250', 1250],
  ['1,250円', 1250],
  ['1.250 €', undefined],
  ['1250 €', 1250],
  ['', null],
  ['$', undefined],
  ['0,750', undefined],
  ['1,5', undefined],
  ['10 11', undefined],
  ['%', undefined],
  ['12 kg', undefined],
  ['Infinity', undefined],
])('reads %j as %s', (text, number) => {
  expect(readNumber(text)).toBe(number)
})

test('a column of percentages takes them without their sign, too', () => {
  expect([readNumber('45', true), readNumber('45%', true)]).toEqual([0.45, 0.45])
})
