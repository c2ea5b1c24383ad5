/*
 * Checks how date values turn into epoch milliseconds and back into text, with expectations that
 * hold in whatever time zone the tests run.
 */
import { expect, test } from 'vitest'
import { dateText, dayOf, toEpochMs } from './dates.ts'

const noon = Date.UTC(2024, 2, 5, 12)

// Without a zone, parts that overflow roll over: month 13 of 2024 is January 2025, day 0 of March
// 2023 is 28 February.
test.each([
  [0, 0],
  [Number.NaN, null],
  ['', null],
  [{}, null],
  ['2024/03/05', null],
  ['2024-03-05', Date.UTC(2024, 2, 5)],
  ['2024-03-05 12:00', noon],
  ['2024-03-05T12:00:00.987', noon],
  ['2024-03-05 20:00+0800', noon],
  ['2024-03-05T12:00:00Z', noon],
  ['2024-13-01', Date.UTC(2025, 0, 1)],
  ['2023-03-00', Date.UTC(2023, 1, 28)],
])('%j names the time %j', (value, epoch) => expect(toEpochMs(value)).toBe(epoch))

test('a picked day is the same day everywhere, a moment follows the clock of its reader', () => {
  // Built from local parts, so the reader's clock shows 15:07 anywhere.
  const afternoon = new Date(2024, 2, 5, 15, 7).getTime()
  const midnight = new Date(2024, 2, 5, 0, 7).getTime()
  expect(dateText(Date.UTC(2024, 2, 5), 'DATE')).toBe('2024-03-05')
  expect(dateText(afternoon, 'DATETIME')).toBe('2024-03-05 15:07')
  expect(dateText(afternoon, 'DATETIME', '12h')).toBe('2024-03-05 03:07 PM')
  expect(dateText(midnight, 'CREATED_TIME', '12h')).toBe('2024-03-05 12:07 AM')
  expect(dayOf(midnight, 'DATETIME')).toBe('2024-03-05')
  expect(dateText('soon', 'DATE')).toBeNull()
  // Finite, so it passes `toEpochMs`, but no `Date` reaches that far.
  expect(dateText(1e300, 'DATE')).toBeNull()
})
