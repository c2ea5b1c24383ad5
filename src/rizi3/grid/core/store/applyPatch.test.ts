import { expect, test } from 'vitest'
import type { GridField } from '../model/field.ts'
import type { StorePatch } from '../model/patch.ts'
import { applyStorePatch, type TableState } from './applyPatch.ts'

const field = (fieldId: string, uidt = 'SINGLE_LINE_TEXT'): GridField => ({
  fieldId,
  tableId: 't',
  name: fieldId,
  uidt,
})
const table: TableState = {
  tableId: 't',
  fields: [field('f'), field('g')],
  records: [
    { rowId: 'a', rev: 1, f: 'fa', g: 'ga' },
    { rowId: 'b', rev: 1, f: 'fb' },
    { rowId: 'c', rev: 1 },
  ],
}

/** The table in short: its fields, then each row with its cells. */
function sketch({ fields, records }: TableState): string {
  const rows = records.map(({ rowId, rev, ...cells }) => `${rowId}${rev}${JSON.stringify(cells)}`)
  return [fields.map(each => each.fieldId + (each.uidt === 'NUMBER' ? '#' : '')).join(''), ...rows].join(' ')
}

const [a, b, c] = ['a1{"f":"fa","g":"ga"}', 'b1{"f":"fb"}', 'c1{}']

test.each<[StorePatch, string]>([
  [
    { kind: 'setCells', rowId: 'c', values: { f: 1, sortKey: 'k' }, rev: 2 },
    `fg ${a} ${b} c2{"f":1,"sortKey":"k"}`,
  ],
  [{ kind: 'insertRow', record: { rowId: 'd', rev: 0 }, index: 1 }, `fg ${a} d0{} ${b} ${c}`],
  [{ kind: 'insertRow', record: { rowId: 'd', rev: 0 } }, `fg ${a} ${b} ${c} d0{}`],
  [{ kind: 'removeRows', rowIds: ['a', 'x', 'c'] }, `fg ${b}`],
  [{ kind: 'replaceRowId', from: 'b', to: 'server', rev: 3 }, `fg ${a} server3{"f":"fb"} ${c}`],
  [{ kind: 'moveRow', rowId: 'a', toIndex: 99 }, `fg ${b} ${c} ${a}`],
  [{ kind: 'insertField', field: field('h'), index: 1, values: { c: 7 } }, `fhg ${a} ${b} c1{"h":7}`],
  [
    // The server has it again, and not all of its cells were read.
    { kind: 'insertField', field: field('g'), values: { a: 7, b: 7 } },
    `fg ${a} b1{"f":"fb","g":7} ${c}`,
  ],
  [{ kind: 'removeField', fieldId: 'f' }, 'g a1{"g":"ga"} b1{} c1{}'],
  [
    { kind: 'convertField', fieldId: 'f', field: field('f', 'NUMBER'), values: { a: 1, b: null } },
    'f#g a1{"f":1,"g":"ga"} b1{"f":null} c1{}',
  ],
  [{ kind: 'replaceFieldId', from: 'f', to: 'h' }, 'hg a1{"g":"ga","h":"fa"} b1{"h":"fb"} c1{}'],
  [{ kind: 'replaceFieldId', from: 'f', to: 'f', field: field('f', 'NUMBER') }, `f#g ${a} ${b} ${c}`],
  [{ kind: 'setFields', fields: [field('g')] }, `g ${a} ${b} ${c}`],
  [{ kind: 'setRecords', records: [{ rowId: 'c', rev: 4 }] }, 'fg c4{}'],
])('%j', (patch, after) => expect(sketch(applyStorePatch(table, patch))).toBe(after))

const rows = (...keys: string[]) => keys.map(key => ({ rowId: key[0], rev: 1, sortKey: key.slice(1) }))
test.each<[string, StorePatch, string]>([
  ['from the server', { kind: 'placeRows', records: rows('a1', 'c15', 'd4', 'e0') }, 'eacbd'],
  ['brought back before others came', { kind: 'insertRow', record: rows('d25')[0], index: 0 }, 'abdc'],
  ['moved before others came', { kind: 'moveRow', rowId: 'a', toIndex: 0, sortKey: '25' }, 'bac'],
])('rows go where their keys say: %s', (_name, patch, order) => {
  const { records } = applyStorePatch({ ...table, records: rows('a1', 'b2', 'c3') }, patch)
  expect(records.map(record => record.rowId).join('')).toBe(order)
})

test.each<StorePatch>([
  { kind: 'noop' },
  { kind: 'setCells', rowId: 'x', values: { f: 1 } },
  { kind: 'setCells', rowId: 'a', values: { f: 'fa' }, rev: 1 },
  { kind: 'insertRow', record: { rowId: 'a', rev: 0 } },
  { kind: 'removeRows', rowIds: ['x'] },
  { kind: 'moveRow', rowId: 'b', toIndex: 1 },
  { kind: 'insertField', field: field('f') },
  { kind: 'removeField', fieldId: 'x' },
  { kind: 'convertField', fieldId: 'x', field: field('x'), values: { a: 1 } },
  { kind: 'replaceFieldId', from: 'x', to: 'y' },
  { kind: 'setFields', fields: structuredClone(table.fields) },
  { kind: 'setMeta', name: undefined },
  { kind: 'fromTheFuture' } as unknown as StorePatch,
])('%j changes nothing', patch => expect(applyStorePatch(table, patch)).toBe(table))

test('rows that come again as they were keep their records', () => {
  const records = structuredClone(table.records).map(record =>
    record.rowId === 'b' ? { ...record, rev: 2 } : record,
  )
  const next = applyStorePatch(table, { kind: 'setRecords', records, truncated: false })
  expect(next).toMatchObject({ loadedCount: 3, truncated: false })
  expect(next.records.map((record, place) => record === table.records[place])).toEqual([true, false, true])
})
