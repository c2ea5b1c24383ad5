import { expect, test } from 'vitest'
import type { Cells, Filter, GridField } from '../../core/index.ts'
import { cellOfRecord, matchFilter } from '../../core/query/matchFilter.ts'
import { cellsOfFilter } from './cellsOfFilter.ts'

const field = (fieldId: string, uidt: string): GridField => ({ fieldId, uidt, name: fieldId, tableId: 't' })
const fields = [
  field('name', 'SINGLE_LINE_TEXT'),
  field('state', 'SINGLE_SELECT'),
  field('tags', 'MULTI_SELECT'),
  field('who', 'USER'),
  field('size', 'NUMBER'),
  field('due', 'DATE'),
  field('done', 'CHECKBOX'),
  field('author', 'CREATED_BY'),
]
const is = (fieldId: string, operator: string, value?: unknown): Filter => ({ fieldId, operator, value })
const day = Date.UTC(2026, 0, 5)

test.each<[Filter | null, Cells]>([
  [null, {}],
  [is('state', 'eq', ['open', 'new']), { state: 'open' }],
  [is('tags', 'in', ['red']), { tags: ['red'] }],
  [is('who', 'in', ['anna']), { who: ['anna'] }],
  [is('size', 'eq', '5'), { size: 5 }],
  [is('due', 'eq', day), { due: day }],
  [is('done', 'checked'), { done: true }],
  [
    { conjunction: 'and', conditions: [is('state', 'eq', 'open'), is('name', 'eq', 'x'), is('who', 'in')] },
    { state: 'open', name: 'x' },
  ],
  [
    {
      conjunction: 'or',
      conditions: [is('size', 'gt', 3), is('state', 'eq', 'open'), is('state', 'eq', 'new')],
    },
    { state: 'open' },
  ],
])('a new row passes the filter %j', (filter, cells) => {
  expect(cellsOfFilter(filter, fields)).toEqual(cells)
  const row = { rowId: 'r', rev: 1, ...cells }
  const uidtOf = (id: string) => fields.find(each => each.fieldId === id)?.uidt
  expect(matchFilter(row, filter, cellOfRecord, { uidtOf })).toBe(true)
})

test('what a filter only excludes, or asks of a column that nobody can write, is left empty', () => {
  const filters = [is('name', 'contains', 'x'), is('state', 'neq', 'open'), is('author', 'in', ['anna'])]
  for (const filter of filters) expect(cellsOfFilter(filter, fields)).toEqual({})
})
