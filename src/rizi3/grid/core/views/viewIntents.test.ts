import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { ViewConfigChanges, ViewIntent } from '../model/viewIntent.ts'
import { applyViewPatch } from '../query/viewWrites.ts'
import { changesCovered, mergeConfigChanges, toViewConfigWrite, viewDraftIntentKey } from './configChanges.ts'
import { validateViewIntent } from './validateViewIntent.ts'

const target = { viewId: 'v' }
const save = (changes: object) => ({ kind: 'saveConfig', target, changes })

test.each<[string, unknown]>([
  ['a long name between blanks', { kind: 'create', name: ` ${'x'.repeat(200)} ` }],
  ['a draft to delete', { kind: 'delete', target: { draftId: 'd' } }],
  ['an order beside an empty query', save({ query: {}, columnOrder: ['f'] })],
  ['no filter any more', save({ query: { filter: null } })],
])('accepted: %s', (_name, intent) => expect(() => validateViewIntent(intent)).not.toThrow())

test.each<[string, unknown]>([
  ['nothing', null],
  ['an unknown kind', { kind: 'toString' }],
  ['a name too long', { kind: 'create', name: 'x'.repeat(201) }],
  ['a blank name', { kind: 'create', name: '  ' }],
  ['a name for a deletion', { kind: 'delete', target, name: 'x' }],
  ['a view named twice', { kind: 'delete', target: { viewId: 'v', draftId: 'd' } }],
  ['no order', { kind: 'reorder', targets: [] }],
  ['an empty change', save({ query: {} })],
  ['a column that stays', save({ columns: [{ fieldId: 'f' }] })],
  ['a column without width', save({ columns: [{ fieldId: 'f', width: 0 }] })],
  ['an endless column', save({ columns: [{ fieldId: 'f', width: Number.POSITIVE_INFINITY }] })],
  [
    'a column twice',
    save({
      columns: [
        { fieldId: 'f', show: true },
        { fieldId: 'f', width: 9 },
      ],
    }),
  ],
  ['an unknown part of a query', save({ query: { limit: 3 } })],
])('refused: %s', (_name, intent) => expect(() => validateViewIntent(intent)).toThrow('INVALID_INTENT'))

const changes: fc.Arbitrary<ViewConfigChanges> = fc.record(
  {
    query: fc.record(
      {
        filter: fc.constantFrom(null, {
          conjunction: 'and' as const,
          conditions: [{ fieldId: 'a', operator: 'empty' }],
        }),
        sorts: fc.constantFrom([], [{ fieldId: 'a', direction: 'asc' as const }]),
        groups: fc.constantFrom([], [{ fieldId: 'b', direction: 'desc' as const }]),
      },
      { requiredKeys: [] },
    ),
    columns: fc.uniqueArray(
      fc.record(
        { fieldId: fc.constantFrom('a', 'b'), width: fc.nat(9), show: fc.boolean() },
        { requiredKeys: ['fieldId'] },
      ),
      { selector: column => column.fieldId, minLength: 1 },
    ),
    columnOrder: fc.constantFrom(['a', 'b'], ['b', 'a']),
  },
  { requiredKeys: [] },
)
const writeOf = (change: ViewConfigChanges) =>
  toViewConfigWrite({ intent: { kind: 'saveConfig', target, changes: change }, writeId: 'w' }, 'v', 'c')

test('one merged change does what two changes did, and covers both', () => {
  fc.assert(
    fc.property(changes, changes, (older, newer) => {
      const before = {
        config: {},
        columns: [
          { fieldId: 'a', order: 0 },
          { fieldId: 'b', order: 1 },
        ],
      }
      const merged = mergeConfigChanges(older, newer)
      expect(applyViewPatch(before, writeOf(merged))).toEqual(
        [older, newer].map(writeOf).reduce(applyViewPatch, before),
      )
      expect(changesCovered(older, merged) && changesCovered(newer, merged)).toBe(true)
      if (changesCovered(older, newer)) {
        expect(applyViewPatch(before, writeOf(merged))).toEqual(applyViewPatch(before, writeOf(newer)))
      }
    }),
    randomRuns(100),
  )
})

test('a width that changes leaves a hidden column hidden', () => {
  const hidden = { columns: [{ fieldId: 'a', show: false }] }
  const wider = { columns: [{ fieldId: 'a', width: 90, show: undefined }] }
  expect(mergeConfigChanges(hidden, wider)).toEqual({ columns: [{ fieldId: 'a', width: 90, show: false }] })
})

test('a change travels with a mask in a fixed order', () => {
  const groups = [{ fieldId: 's', direction: 'desc' as const, manualOrder: ['o'] }]
  expect(
    writeOf({ columnOrder: ['a'], columns: [], query: { groups, sorts: undefined, filter: null } }),
  ).toEqual({
    viewId: 'v',
    opId: 'w',
    clientId: 'c',
    updateMask: ['filters', 'sorts', 'grouping', 'columns', 'columnOrder'],
    filters: null,
    sorts: [],
    grouping: { fieldId: 's', order: 'MANUAL', manualOrder: ['o'] },
    columns: [],
    columnOrder: ['a'],
  })
  expect(() => toViewConfigWrite({ intent: { kind: 'delete', target }, writeId: 'w' }, 'v', 'c')).toThrow()
})

test('equal intents have one key, whatever the order of their members', () => {
  const one: ViewIntent = { kind: 'rename', target, name: 'A' }
  expect(viewDraftIntentKey(one)).toBe(viewDraftIntentKey({ name: 'A', target, kind: 'rename' }))
  expect(viewDraftIntentKey(one)).not.toBe(viewDraftIntentKey({ ...one, name: 'B' }))
})
