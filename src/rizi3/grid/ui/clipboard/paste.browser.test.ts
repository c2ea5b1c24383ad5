import { expect, test } from 'vitest'
import type { GridField, GridRecord } from '../../core/index.ts'
import { buildClipboardPayload, parseHtmlTable, parseOwnClipboard, readPayload } from './payload.ts'
import { planOwnClipboardPaste, planPaste } from './planPaste.ts'
import { parseTabularText, toTabularText } from './tabularText.ts'

const field = (fieldId: string, uidt: string, options: string[] = []): GridField => ({
  fieldId,
  uidt,
  name: fieldId,
  tableId: 't',
  colConfig: { options: options.map(name => ({ optionId: `id-${name}`, name, color: 'blue' })) },
})
const fields = [
  field('name', 'SINGLE_LINE_TEXT'),
  field('size', 'NUMBER'),
  field('tags', 'MULTI_SELECT', ['red', 'green']),
  field('day', 'DATE'),
  field('seen', 'DATETIME'),
  field('made', 'CREATED_TIME'),
]
const records: GridRecord[] = ['a', 'b', 'c'].map(rowId => ({ rowId, rev: 1, name: rowId }))
const cell = (minCol: number, minRow: number, maxCol = minCol, maxRow = minRow) => ({
  minCol,
  minRow,
  maxCol,
  maxRow,
})
const target = (range: ReturnType<typeof cell>) => {
  let ids = 0
  return { fields, records, range, newId: () => `new${++ids}` }
}
const day = Date.UTC(2024, 2, 5)

test.each([
  ['one text fills the selection', [['x']], cell(0, 0, 0, 1), [{ name: 'x' }, { name: 'x' }], []],
  [
    'a block is put in from its first cell on',
    [
      ['x', '1,200'],
      ['y', '2'],
    ],
    cell(0, 2),
    [{ name: 'x', size: 1200 }],
    [{ name: 'y', size: 2 }],
  ],
  [
    'options are found by name and made',
    [['red、blue, red']],
    cell(2, 0),
    [{ tags: ['id-red', 'new1'] }],
    [],
  ],
  ['a day', [['2024年3月5日']], cell(3, 0), [{ day }], []],
  ['a moment in a column of days', [['2024-03-05T10:00:00Z']], cell(3, 0), [{ day }], []],
  [
    'columns that nobody can write are left out',
    [['2024-03-05 9:07', 'x']],
    cell(4, 0),
    [{ seen: new Date(2024, 2, 5, 9, 7).getTime() }],
    [],
  ],
])('pasting texts: %s', (_name, matrix, range, updates, appends) => {
  const plan = planPaste(matrix, target(range))
  if ('refuse' in plan) throw new Error(plan.refuse)
  expect(plan.updates.map(update => update.values)).toEqual(updates)
  expect(plan.appends).toEqual(appends)
})

test('what no column can hold is counted, and new columns are made behind the last', () => {
  expect(planPaste([['2024-02-30']], target(cell(3, 0)))).toEqual({ refuse: 'nothingToWrite' })
  expect(planPaste([['soon', '2024-03-05']], target(cell(3, 0)))).toMatchObject({ unparsedCells: 1 })
  const wide = planPaste([['1', 'x', 'y']], target(cell(5, 0)))
  expect(wide).toMatchObject({ newFields: [{ fieldId: 'new1' }, { fieldId: 'new2' }] })
})

test('copied cells come back through every form, and keep their day between days and moments', () => {
  const row = {
    rowId: 'a',
    rev: 1,
    name: 'two\nlines "quoted"\tand more',
    size: 5,
    tags: ['id-red'],
    day,
    seen: day,
  }
  const { html, text, json } = buildClipboardPayload('t', fields, [row])
  const data = new DataTransfer()
  data.setData('text/html', html)
  expect(readPayload(data)).toEqual(parseOwnClipboard(json))
  expect(parseTabularText(text)[0][0]).toBe(row.name)
  expect(parseHtmlTable(html)![0][0]).toBe(row.name)

  const copied = parseOwnClipboard(json)!
  const moved = {
    ...copied,
    header: [copied.header![4]],
    fields: ['seen'],
    rows: [[new Date(2024, 2, 5, 23).getTime()]],
  }
  expect(planOwnClipboardPaste(moved, 't', target(cell(3, 1)))).toMatchObject({
    updates: [{ rowId: 'b', values: { day } }],
  })
  expect(planOwnClipboardPaste(moved, 't', target(cell(1, 1)))).toEqual({ refuse: 'nothingToWrite' })
  // The column has another type since it was copied.
  const stale = {
    ...copied,
    header: [{ ...copied.header![1], uidt: 'SINGLE_LINE_TEXT' }],
    fields: ['size'],
    rows: [['x']],
  }
  expect(planOwnClipboardPaste(stale, 't', target(cell(1, 0)))).toEqual({ refuse: 'nothingToWrite' })
})

test('pasting options into a copy of their table, where one has another name and one is missing', () => {
  const [, , tags] = fields
  const options = [
    { optionId: 'id-red', name: 'crimson', color: 'red' },
    { optionId: 'id-pink', name: 'pink', color: 'red' },
  ]
  const source = { ...tags, colConfig: { options } }
  const row = { rowId: 'a', rev: 1, tags: ['id-red', 'id-pink'] }
  const copied = parseOwnClipboard(buildClipboardPayload('other', [source], [row]).json)!
  expect(planOwnClipboardPaste(copied, 't', target(cell(2, 0)))).toMatchObject({
    updates: [{ rowId: 'a', values: { tags: ['id-red', 'new1'] } }],
    newOptions: [{ fieldId: 'tags', options: [{ optionId: 'new1', name: 'pink', color: 'red' }] }],
  })
})

test('a person is copied to another database, also from an old cell without a list', () => {
  const who = field('who', 'USER')
  const into = { ...target(cell(0, 0)), fields: [who] }
  for (const value of ['anna', ['anna']]) {
    const { json } = buildClipboardPayload('other', [who], [{ rowId: 'x', rev: 1, who: value }])
    expect(planOwnClipboardPaste(parseOwnClipboard(json)!, 't', into)).toMatchObject({
      updates: [{ rowId: 'a', values: { who: ['anna'] } }],
    })
  }
})

test('a table from another page', () => {
  const html = '<table><tr><td>a\n  b<br>c</td><td><p>d</p><p>e</p></td></tr></table>'
  expect(parseHtmlTable(html)).toEqual([['a b\nc', 'd\ne']])
  expect(parseHtmlTable('<p>no table</p>')).toBeNull()
  expect(toTabularText([['a', 'b\tc']])).toBe('a\t"b\tc"')
})

test('merged cells of a spreadsheet keep the others in their columns', () => {
  const html = `<table><tr><td rowspan="2">Month</td><td colspan="2">North</td><td>South</td></tr>
    <tr><td>Jan</td><td>Feb</td><td>Mar</td></tr><tr><td colspan="4" rowspan="2">Total</td></tr><tr></tr></table>`
  expect(parseHtmlTable(html)).toEqual([
    ['Month', 'North', '', 'South'],
    ['', 'Jan', 'Feb', 'Mar'],
    ['Total', '', '', ''],
    ['', '', '', ''],
  ])
  const row = '<tr><td colspan="1000" rowspan="0">a</td></tr>'
  expect(parseHtmlTable(`<table>${row.repeat(200)}</table>`)!.at(-1)).toHaveLength(1)
})
