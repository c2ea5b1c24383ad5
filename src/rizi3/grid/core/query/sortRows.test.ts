import { expect, test } from 'vitest'
import type { ViewSort } from '../model/view.ts'
import { cellOfRecord } from './matchFilter.ts'
import { sortRows } from './sortRows.ts'

const EMPTY = undefined
const names: Record<string, string> = { o1: 'Late', o2: 'Early' }

test.each<[string, unknown[], unknown[], unknown[]]>([
  ['NUMBER', [10, EMPTY, 9, '-1'], ['-1', 9, 10, EMPTY], [10, 9, '-1', EMPTY]],
  ['SINGLE_LINE_TEXT', ['b 10', '', 'b 2', 'A'], ['A', 'b 2', 'b 10', ''], ['b 10', 'b 2', 'A', '']],
  ['CHECKBOX', [true, EMPTY, false], [EMPTY, false, true], [true, EMPTY, false]],
  ['DATE', ['2024-03-05', 0, EMPTY], [0, '2024-03-05', EMPTY], ['2024-03-05', 0, EMPTY]],
  ['SINGLE_SELECT', ['o1', 'o2', EMPTY], ['o2', 'o1', EMPTY], ['o1', 'o2', EMPTY]],
  // Numbers among texts stand together; compared pair by pair they would run in a circle.
  ['FORMULA', ['1a', 9, 10, 'x'], [9, 10, '1a', 'x'], ['x', '1a', 10, 9]],
])('%s cells %j sort to %j, descending to %j', (uidt, cells, ascending, descending) => {
  const records = cells.map((f, index) => ({ rowId: `${index}`, rev: 1, f }))
  const context = {
    uidtOf: () => uidt,
    textOf: (_field: string, value: unknown) =>
      uidt === 'SINGLE_SELECT' ? names[String(value)] : String(value),
  }
  const sorted = (direction: 'asc' | 'desc') =>
    sortRows(records, [{ fieldId: 'f', direction }], cellOfRecord, context).map(record => record.f)
  expect(sorted('asc')).toEqual(ascending)
  expect(sorted('desc')).toEqual(descending)
})

test('a later sort breaks the ties of those before; full ties keep their order', () => {
  const records = ['b1', 'a1', 'a2', 'b1'].map((text, index) => ({
    rowId: `${index}`,
    rev: 1,
    f: text[0],
    g: text[1],
  }))
  const sorts: ViewSort[] = [
    { fieldId: 'g', direction: 'desc' },
    { fieldId: 'f', direction: 'asc' },
  ]
  expect(sortRows(records, sorts, cellOfRecord).map(record => record.rowId)).toEqual(['2', '1', '0', '3'])
})
