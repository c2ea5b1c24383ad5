import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { Filter, ServerFilterRow } from '../model/view.ts'
import { decodeFilterTree, decodeServerFilters, encodeFilterRows, encodeFilters } from './filterForms.ts'

const operators = ['contains', 'notContains', 'eq', 'neq', 'gt', 'gte', 'lt', 'lte', 'in', 'notIn']
const condition = fc.oneof(
  fc.record({
    fieldId: fc.constantFrom('f', 'g'),
    operator: fc.constantFrom(...operators),
    value: fc.oneof(fc.string(), fc.integer(), fc.array(fc.string())),
  }),
  fc.record({
    fieldId: fc.constantFrom('f', 'g'),
    operator: fc.constantFrom('empty', 'notEmpty', 'checked', 'unchecked'),
  }),
)
const { group } = fc.letrec<{ node: Filter; group: Filter }>(tie => ({
  node: fc.oneof({ maxDepth: 3 }, condition, tie('group')),
  group: fc.record({
    conjunction: fc.constantFrom('and' as const, 'or' as const),
    conditions: fc.array(tie('node'), { minLength: 1, maxLength: 4 }),
  }),
}))

test('a filter survives both of its wire forms', () => {
  fc.assert(
    fc.property(group, filter => {
      const wire = <Form>(form: Form): Form => JSON.parse(JSON.stringify(form))
      expect(decodeFilterTree(wire(encodeFilters(filter)))).toEqual(filter)
      expect(decodeServerFilters(wire(encodeFilterRows(filter)))).toEqual(filter)
    }),
    randomRuns(100),
  )
})

const row = (filterId: string, more: Partial<ServerFilterRow>): ServerFilterRow => ({ filterId, ...more })
const f = { fieldId: 'f', comparisonOp: 'eq', value: 1 }

test.each<[string, ServerFilterRow[], Filter | null]>([
  [
    'one condition becomes a group',
    [row('a', f)],
    { conjunction: 'and', conditions: [{ fieldId: 'f', operator: 'eq', value: 1 }] },
  ],
  ['an unknown comparison disappears', [row('a', { ...f, comparisonOp: 'SOUNDS_LIKE' })], null],
  ['a group without children disappears', [row('a', { isGroup: true })], null],
  [
    'groups that hold each other disappear',
    [row('a', { isGroup: true, parentId: 'b' }), row('b', { isGroup: true, parentId: 'a' })],
    null,
  ],
  [
    'siblings stand in their order',
    [
      row('a', { isGroup: true, logicalOp: 'or' }),
      row('b', { ...f, parentId: 'a', order: 2 }),
      row('c', { ...f, parentId: 'a', order: 1, value: true }),
    ],
    {
      conjunction: 'or',
      conditions: [
        { fieldId: 'f', operator: 'checked' },
        { fieldId: 'f', operator: 'eq', value: 1 },
      ],
    },
  ],
])('%s', (_name, rows, filter) => expect(decodeServerFilters(rows)).toEqual(filter))
