import { expect, test } from 'vitest'
import type { GridField } from '../model/field.ts'
import type { PartialViewWrite, ServerView, ViewQuery } from '../model/view.ts'
import { defaultColumns, orderFieldsByColumns } from './columns.ts'
import { foldViewQuery } from './foldViewQuery.ts'
import {
  applyViewPatch,
  diffViewQuery,
  dropFieldFromViewWrite,
  partialViewWrite,
  viewConfigFromServer,
  viewWritesOverlap,
} from './viewWrites.ts'

const identity = { viewId: 'v', opId: 'op', clientId: 'c' }
const write = (more: Partial<PartialViewWrite>): PartialViewWrite => ({
  ...identity,
  updateMask: [],
  ...more,
})
const field = (fieldId: string, uidt = 'SINGLE_LINE_TEXT'): GridField => ({
  fieldId,
  tableId: 't',
  name: fieldId,
  uidt,
})

test('a write of an old journal gets a mask', () => {
  const columns = [
    { fieldId: 'a', order: 1 },
    { fieldId: 'b', order: 0, width: 80 },
  ]
  expect(partialViewWrite({ ...identity, columns })).toEqual(
    write({
      updateMask: ['columnOrder', 'columns'],
      columnOrder: ['b', 'a'],
      columns: [{ fieldId: 'b', width: 80 }],
    }),
  )
  expect(partialViewWrite({ ...identity, columns: columns.slice(0, 1) })).toEqual(
    write({ updateMask: ['columnOrder'], columnOrder: ['a'] }),
  )
})

const widthOf = (fieldId: string) => write({ updateMask: ['columns'], columns: [{ fieldId, width: 1 }] })
test.each([
  [
    'the width and the visibility of a column',
    widthOf('a'),
    { columns: [{ fieldId: 'a', show: false }] },
    false,
  ],
  ['two widths of a column', widthOf('a'), { columns: [{ fieldId: 'a', width: 2 }] }, true],
  ['widths of two columns', widthOf('a'), { columns: [{ fieldId: 'b', width: 2 }] }, false],
  ['a width and clearing everything', widthOf('a'), { columns: null }, true],
  ['two views', { ...widthOf('a'), viewId: 'w' }, { columns: null }, false],
])('%s overlap', (_name, one, other, overlap) => {
  expect(viewWritesOverlap(one, write({ updateMask: ['columns'], ...other }))).toBe(overlap)
})

test.each<[string, Partial<PartialViewWrite>, Partial<PartialViewWrite> | null]>([
  [
    'the only sort goes, the order stays',
    {
      updateMask: ['sorts', 'columnOrder'],
      sorts: [{ fieldId: 'x', direction: 'asc' }],
      columnOrder: ['x', 'a'],
    },
    { updateMask: ['columnOrder'], columnOrder: ['a'] },
  ],
  ['nothing is left', { updateMask: ['sorts'], sorts: [{ fieldId: 'x', direction: 'asc' }] }, null],
  ['removing all sorts stays', { updateMask: ['sorts'], sorts: [] }, { updateMask: ['sorts'], sorts: [] }],
  [
    'a filter loses a branch',
    {
      updateMask: ['filters', 'grouping'],
      grouping: { fieldId: 'x', order: 'ASC' },
      filters: {
        logicalOp: 'OR',
        children: [
          { logicalOp: 'AND', children: [{ fieldId: 'x', comparisonOp: 'EMPTY' }] },
          { fieldId: 'a', comparisonOp: 'EMPTY' },
        ],
      },
    },
    {
      updateMask: ['filters'],
      filters: { logicalOp: 'OR', children: [{ fieldId: 'a', comparisonOp: 'EMPTY' }] },
    },
  ],
])('without a deleted field: %s', (_name, before, after) => {
  expect(dropFieldFromViewWrite(write(before), 'x')).toEqual(after && write(after))
})

test('a changed query becomes writes that give it back', () => {
  const fields = [field('a'), field('s', 'SINGLE_SELECT')]
  const next: ViewQuery = {
    filter: { conjunction: 'and', conditions: [{ fieldId: 'a', operator: 'contains', value: 'x' }] },
    sorts: [{ fieldId: 'a', direction: 'desc' }],
    groups: [{ fieldId: 's', direction: 'asc', manualOrder: ['o2', 'o1'] }],
  }
  const { patches, deferredGrouping } = diffViewQuery('v', {}, next, fields)
  expect(deferredGrouping).toBe(false)
  expect(patches.map(patch => patch.updateMask)).toEqual([['filters'], ['sorts'], ['grouping']])
  const stored = { tableId: 't', config: {}, columns: [] }
  expect(patches.reduce(applyViewPatch, stored)).toEqual({ tableId: 't', config: next, columns: [] })
  expect(diffViewQuery('v', next, structuredClone(next), fields).patches).toEqual([])
  const emptied: ViewQuery = { ...next, filter: { conjunction: 'and', conditions: [] } }
  expect(diffViewQuery('v', next, emptied, fields).patches).toMatchObject([{ filters: null }])
})

test('a grouping that the server cannot form stays here, and so does its removal', () => {
  const fields = [field('by', 'CREATED_BY')]
  const grouped: ViewQuery = { groups: [{ fieldId: 'by', direction: 'asc' }] }
  expect(diffViewQuery('v', {}, grouped, fields)).toEqual({ patches: [], deferredGrouping: true })
  expect(diffViewQuery('v', grouped, {}, fields)).toEqual({ patches: [], deferredGrouping: false })
})

test('a new column order drops what it does not name and keeps widths', () => {
  const columns = [
    { fieldId: 'a', order: 0, width: 10 },
    { fieldId: 'c', order: 1 },
  ]
  const ordered = applyViewPatch(
    { config: {}, columns },
    { viewId: 'v', updateMask: ['columnOrder'], columnOrder: ['b', 'a'] },
  )
  expect(ordered.columns).toEqual([
    { fieldId: 'b', order: 0 },
    { fieldId: 'a', order: 1, width: 10 },
  ])
  const cleared = applyViewPatch(ordered, { viewId: 'v', updateMask: ['columns'], columns: null })
  expect(cleared.columns).toEqual(defaultColumns([{ fieldId: 'b' }, { fieldId: 'a' }]))
})

test('the answer of the server orders sorts by priority', () => {
  const answer: ServerView = {
    view: { viewId: 'v', tableId: 't', name: 'V', type: 'GRID', grouping: { fieldId: 'g', order: 'DESC' } },
    sorts: [2, 0, 1].map(priority => ({ fieldId: `f${priority}`, direction: 'ASC', priority })),
  }
  expect(viewConfigFromServer(answer)).toEqual({
    columns: [],
    config: {
      filter: null,
      sorts: [0, 1, 2].map(priority => ({ fieldId: `f${priority}`, direction: 'asc' })),
      groups: [{ fieldId: 'g', direction: 'desc' }],
    },
  })
})

test('a query keeps what its fields still support', () => {
  const fields = [field('m', 'MULTI_SELECT'), field('d', 'DATE'), field('a', 'ATTACHMENT'), field('t')]
  const condition = (fieldId: string, operator: string, value?: unknown) => ({ fieldId, operator, value })
  const { config, report } = foldViewQuery(
    {
      filter: {
        conjunction: 'or',
        conditions: [
          condition('m', 'eq', 'o1'),
          condition('m', 'neq', ''),
          condition('d', 'gt', Date.UTC(2024, 2, 5)),
          condition('d', 'eq', 'someday'),
          condition('d', 'eq', ''),
          condition('a', 'contains', 'x'),
          condition('t', 'eq', ['o1']),
          condition('t', 'eq', 5),
          { conjunction: 'and', conditions: [condition('gone', 'empty')] },
        ],
      },
      sorts: [
        { fieldId: 'd', direction: 'asc' },
        { fieldId: 'm', direction: 'asc' },
      ],
      groups: [{ fieldId: 'gone', direction: 'asc' }],
    },
    fields,
  )
  expect(config).toEqual({
    filter: {
      conjunction: 'or',
      conditions: [
        condition('m', 'in', ['o1']),
        condition('m', 'notIn', []),
        condition('d', 'gt', '2024-03-05'),
        condition('d', 'eq', ''),
        condition('t', 'eq', 5),
      ],
    },
    sorts: [{ fieldId: 'd', direction: 'asc' }],
  })
  expect(report.dropped.map(({ reason, detail }) => `${reason} ${detail}`)).toEqual([
    'operatorFolded MULTI_SELECT:eq→in',
    'operatorFolded MULTI_SELECT:neq→notIn',
    'dateValueUnparseable someday',
    'operatorUnsupported ATTACHMENT:contains',
    'operatorUnsupported SINGLE_LINE_TEXT:eq',
    'fieldMissing gone',
    'sortUnsupported MULTI_SELECT',
    'groupFieldMissing gone',
  ])
})

test('fields stand in the order of their columns: new ones last, restored ones behind their neighbour', () => {
  const fields = [
    { ...field('name'), isPrimary: true },
    ...['a', 'restored', 'b', 'new'].map(id => field(id)),
  ]
  const columns = [{ fieldId: 'b' }, { fieldId: 'a', order: 5 }]
  const order = orderFieldsByColumns(fields, columns).map(each => each.fieldId)
  expect(order).toEqual(['name', 'b', 'a', 'restored', 'new'])
})
