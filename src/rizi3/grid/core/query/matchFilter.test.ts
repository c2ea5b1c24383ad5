import { expect, test } from 'vitest'
import type { Filter } from '../model/view.ts'
import { cellOfRecord, matchCondition, matchFilter } from './matchFilter.ts'

const MISSING = undefined

test.each<[string, string, unknown, unknown, boolean]>([
  ['MULTI_SELECT', 'in', ['a'], ['b', 'a'], true],
  ['MULTI_SELECT', 'in', ['a'], MISSING, false],
  ['MULTI_SELECT', 'notIn', ['a'], MISSING, true],
  ['MULTI_SELECT', 'eq', ['a', 'b'], ['b', 'c'], true],
  ['SINGLE_SELECT', 'eq', 'opt', 'OPT', false],
  ['SINGLE_SELECT', 'neq', ['a'], 'a', false],
  ['SINGLE_LINE_TEXT', 'contains', 'ADA', 'Miss Ada L.', true],
  ['SINGLE_LINE_TEXT', 'notContains', 'ada', MISSING, true],
  ['SINGLE_LINE_TEXT', 'eq', '7', '007', false],
  ['NUMBER', 'eq', '7', 7, true],
  ['NUMBER', 'eq', '7', '7.0', true],
  ['NUMBER', 'gt', '7', 'abc', false],
  ['NUMBER', 'gt', '3,000', 3500, true],
  ['NUMBER', 'lte', 7, 7, true],
  ['NUMBER', 'lt', 7, MISSING, false],
  ['CHECKBOX', 'unchecked', MISSING, MISSING, true],
  ['CHECKBOX', 'checked', MISSING, 'true', false],
  ['DATE', 'eq', '2024-03-05', Date.UTC(2024, 2, 5), true],
  ['DATETIME', 'eq', Date.UTC(2024, 2, 5), new Date(2024, 2, 5, 23, 59).getTime(), true],
  ['DATETIME', 'gt', Date.UTC(2024, 2, 5), new Date(2024, 2, 5, 23, 59).getTime(), false],
  ['DATE', 'gte', '2024-03-05', Date.UTC(2024, 2, 4), false],
  ['SINGLE_LINE_TEXT', 'empty', MISSING, '', true],
  ['MULTI_SELECT', 'notEmpty', MISSING, [], false],
  ['SINGLE_LINE_TEXT', 'soundsLike', 'x', 'y', true],
  ['SINGLE_LINE_TEXT', 'contains', '', 'y', true],
])('a %s cell, %s %j: %j passes: %s', (uidt, operator, value, cell, passes) => {
  const record = { rowId: 'r', rev: 1, f: cell }
  const condition = { fieldId: 'f', operator, value }
  expect(matchCondition(record, condition, cellOfRecord, { uidtOf: () => uidt })).toBe(passes)
})

const isOne = { fieldId: 'f', operator: 'eq', value: 1 }
const isTwo = { fieldId: 'g', operator: 'eq', value: 2 }
const unfinished = { fieldId: 'g', operator: 'eq', value: '' }
const any = (...conditions: Filter[]): Filter => ({ conjunction: 'or', conditions })
const all = (...conditions: Filter[]): Filter => ({ conjunction: 'and', conditions })

test.each<[string, Filter | null, boolean]>([
  ['both', all(isOne, isTwo), false],
  ['either', any(isOne, isTwo), true],
  ['a group in a group', all(isOne, any(isTwo, isOne)), true],
  ['a group without conditions', any(), true],
  ['an unfinished condition beside one that fails', any(unfinished, isTwo), false],
  ['nothing but unfinished conditions', any(unfinished, any(unfinished)), true],
  ['no filter', null, true],
])('%s', (_name, filter, passes) =>
  expect(matchFilter({ rowId: 'r', rev: 1, f: 1, g: 1 }, filter, cellOfRecord)).toBe(passes),
)
