import { describe, expect, test } from 'vitest'
import type { GridField } from '../model/field.ts'
import type { GridRecord } from '../model/row.ts'
import { createGridStore } from '../store/gridStore.ts'
import { compileFormulas, orderFormulas } from './computeFormulas.ts'
import { evaluateFormula } from './evaluateFormula.ts'
import { parseFormula } from './parseFormula.ts'
import { withFormulas } from './withFormulas.ts'

const cells: Record<string, unknown> = { a: 10, b: '10', none: null, blank: '  ', empty: '' }
const computed = (formula: string) => evaluateFormula(parseFormula(formula), fieldId => cells[fieldId])

test.each([
  ['1 / 0', 0],
  ['5 % 0', 0],
  ['7 % -2', 1],
  ['-7 % 2', -1],
  ['2 + 3 * 4', 14],
  ['-2 * 3', -6],
  ['--1', 1],
  ['(1 + 2) * 3', 9],
  ['3 < 2 < 1', true],
  ['{a} = {b}', true],
  ['1 = tRuE', true],
  ['{none} = 0', true],
  ['{none} = ""', true],
  ['{empty} = 0', false],
  ['{blank} = 0', true],
  ['{unknown} = 0', false],
  ['{ a } & "\\"x\\\\"', '10"x\\'],
  ['1 || 0 && 0', true],
  ['round(1.26, 1)', 1.3],
  ['ROUND(1.005, 2)', 1.01],
  ['ROUND(-1.5, 0)', -2],
  ['ROUND(0.1 + 0.2, 2)', 0.3],
  ['IF({a} > 5, "many", "few")', 'many'],
  ['MAX()', 0],
])('%s', (formula, value) => expect(computed(formula)).toBe(value))

test.each([
  ['', 0, 'Unexpected "end of formula"'],
  ['{}', 0, 'Empty field reference'],
  ['1 + {a', 4, 'Unclosed field reference'],
  ['"a\\"', 0, 'Unclosed string'],
  ['1.2.3', 0, 'Invalid number "1.2.3"'],
  ['abc', 0, 'Unknown name "abc" (did you mean {fieldId}?)'],
  ['1 2', 2, 'Unexpected "2"'],
  ['1 & & 2', 4, 'Unexpected "&"'],
  ['(1', 2, 'Expected ")"'],
  ['#', 0, 'Unexpected character "#"'],
])('%s is refused', (formula, pos, message) => {
  expect(() => parseFormula(formula)).toThrow(expect.objectContaining({ message, pos }))
})

const formula = (fieldId: string, text: string): GridField =>
  ({ fieldId, name: fieldId, uidt: 'FORMULA', colConfig: { formula: text } }) as GridField
const record = (values: object = {}): GridRecord => ({ rowId: 'r', rev: 1, ...values })

describe('formulas that read each other', () => {
  test('are computed in an order that works', () => {
    const compute = compileFormulas([formula('c', '{b} * 2'), formula('b', '{a} + 1')])!
    expect(compute(record({ a: 1 }))).toMatchObject({ b: 2, c: 4 })
  })

  test('fail when they need their own results, as does what reads them', () => {
    const fields = [
      formula('a', '{b} + {c}'),
      formula('b', '{a}'),
      formula('c', '{b}'),
      formula('d', '{c} * 2'),
      formula('e', '1 +'),
      formula('f', 'NOPE()'),
    ]
    expect(compileFormulas(fields)!(record())).toEqual({
      ...record(),
      a: { error: 'CYCLE' },
      b: { error: 'CYCLE' },
      c: { error: 'CYCLE' },
      d: { error: 'CYCLE' },
      e: { error: 'SYNTAX' },
      f: { error: 'VALUE' },
    })
  })

  test('find every circle, whichever way leads into it', () => {
    // c is reached from b first, when a is still being looked at.
    const formulas = { a: '{b} + {c}', b: '{c}', c: '{a}', d: '{a}' }
    const nodes = new Map(Object.entries(formulas).map(([id, text]) => [id, parseFormula(text)]))
    expect(orderFormulas(nodes)).toEqual({ order: ['d'], cyclic: ['a', 'b', 'c'] })
  })
})

test('a column shows the latest change of a row, also where the server has filled its cell', () => {
  const fields = ['CREATED_TIME', 'LAST_MODIFIED_TIME'].map(uidt => ({ ...formula(uidt, ''), uidt }))
  const row = record({ CREATED_TIME: 1, LAST_MODIFIED_TIME: 1, createTime: 2, updateTime: 2 })
  expect(compileFormulas(fields)!(row)).toMatchObject({ CREATED_TIME: 1, LAST_MODIFIED_TIME: 2 })
})

test('a store with formulas computes only records that changed', () => {
  const store = createGridStore('t')
  const shown = withFormulas(store)
  const rows = ['r1', 'r2'].map(rowId => ({ rowId, rev: 1, n: 1 }))
  store.setBase({ kind: 'setRecords', records: rows })
  expect(shown.snapshot()).toBe(store.snapshot())

  store.setBase({ kind: 'setFields', fields: [formula('f', '{n} * 2')] })
  const before = shown.snapshot()
  expect(before.records.map(each => each.f)).toEqual([2, 2])
  store.optimistic('cell/update', { kind: 'setCells', rowId: 'r2', values: { n: 5 } })
  const after = shown.snapshot()
  expect(after.records.map(each => each.f)).toEqual([2, 10])
  expect(after.records[0]).toBe(before.records[0])
  expect(shown.getRecord('r2')?.f).toBe(10)
})
