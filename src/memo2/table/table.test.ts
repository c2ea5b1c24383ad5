import Delta from 'quill-delta'
import { expect, test } from 'vitest'
import { addColumn, addRow, deleteColumn, deleteRow, newTable } from './changeTable.ts'
import { keepTablesWhole } from './keepTablesWhole.ts'
import { type CellPlace, readTables, type TableLines } from './tableLines.ts'

/** A memo with a line, a table of the given rows, and another line. A cell may be a text or a text with its size. */
function memo(...rows: (string | [text: string, size: Partial<CellPlace>])[][]): Delta {
  const document = new Delta().insert('before\n')
  const columns = rows[0].reduce(
    (sum, cell) => sum + (typeof cell === 'string' ? 1 : Number(cell[1].colspan ?? 1)),
    0,
  )
  for (let column = 0; column < columns; column++) document.insert('\n', { 'table-col': { width: 150 } })
  for (const [row, cells] of rows.entries()) {
    for (const cell of cells) {
      const [text, size] = typeof cell === 'string' ? [cell, {}] : cell
      const place = { row: `row ${row}`, cell: text, rowspan: 1, colspan: 1, ...size }
      for (const line of text.split('/')) document.insert(line).insert('\n', { 'table-cell-line': place })
    }
  }
  return document.insert('after\n')
}

/** The texts of the cells by row, merged ones with their size. */
function shown(document: Delta): string[][] {
  const [table] = readTables(document)
  if (!table) return []
  return table.rows.map((_id, row) =>
    table.cells
      .filter(cell => cell.row === row)
      .map(({ start, end, rowspan, colspan }) => {
        const text = document
          .slice(start, end)
          .ops.map(op => op.insert)
          .join('')
          .trim()
          .replace('\n', '/')
        return rowspan * colspan > 1 ? `${text} ${rowspan}x${colspan}` : text
      }),
  )
}

type Change = (document: Delta, table: TableLines, index: number) => Delta
const after = (document: Delta, change: Change, index: number) =>
  document.compose(change(document, readTables(document)[0], index))

test.each<[name: string, change: Change, index: number, rows: string[][]]>([
  [
    'a row joins at its index',
    addRow,
    1,
    [
      ['a', 'b/c'],
      ['', ''],
      ['d', 'e'],
    ],
  ],
  [
    'a row joins at the end',
    addRow,
    9,
    [
      ['a', 'b/c'],
      ['d', 'e'],
      ['', ''],
    ],
  ],
  ['a row goes', deleteRow, 0, [['d', 'e']]],
  [
    'a column joins at its index',
    addColumn,
    0,
    [
      ['', 'a', 'b/c'],
      ['', 'd', 'e'],
    ],
  ],
  [
    'a column joins at the end',
    addColumn,
    2,
    [
      ['a', 'b/c', ''],
      ['d', 'e', ''],
    ],
  ],
  ['a column goes', deleteColumn, 1, [['a'], ['d']]],
])('%s', (_name, change, index, rows) => {
  const changed = after(memo(['a', 'b/c'], ['d', 'e']), change, index)
  expect(shown(changed)).toEqual(rows)
  expect(readTables(changed)[0].columns.length).toBe(rows[0].length)
  expect(changed.ops[0].insert).toBe('before\n')
  expect(changed.ops.at(-1)!.insert).toBe('after\n')
})

test.each<[name: string, change: Change, index: number, rows: string[][]]>([
  ['gets wider with a column inside', addColumn, 1, [['a 2x3', 'b'], ['c'], ['d', '', 'e', 'f']]],
  ['gets narrower', deleteColumn, 0, [['a 2x1', 'b'], ['c'], ['e', 'f']]],
  ['gets higher with a row inside', addRow, 1, [['a 3x2', 'b'], [''], ['c'], ['d', 'e', 'f']]],
  [
    'moves down when its first row goes',
    deleteRow,
    0,
    [
      ['a 1x2', 'c'],
      ['d', 'e', 'f'],
    ],
  ],
])('a merged cell %s', (_name, change, index, rows) => {
  const merged = memo([['a', { rowspan: 2, colspan: 2 }], 'b'], ['c'], ['d', 'e', 'f'])
  expect(shown(after(merged, change, index))).toEqual(rows)
})

test('the last row takes the table along', () => {
  expect(after(memo(['a']), deleteRow, 0)).toEqual(new Delta().insert('before\nafter\n'))
  expect(after(memo(['a']), deleteColumn, 0)).toEqual(new Delta().insert('before\nafter\n'))
})

test('a new table has empty cells', () => {
  expect(shown(newTable(2, 2))).toEqual([
    ['', ''],
    ['', ''],
  ])
})

// Positions: "before\n" 0 to 7, two columns 7 to 9, "a\n" 9, "b\nc\n" 11, "d\n" 15, "e\n" 17, "after\n" 19 to 25.
test.each<[name: string, from: number, to: number, rows: string[][], text: string]>([
  [
    'over several cells empties them',
    9,
    16,
    [
      ['', ''],
      ['', 'e'],
    ],
    'before|after',
  ],
  [
    'within a cell joins its lines',
    12,
    13,
    [
      ['a', 'bc'],
      ['d', 'e'],
    ],
    'before|after',
  ],
  [
    'before the table joins nothing',
    6,
    7,
    [
      ['a', 'b/c'],
      ['d', 'e'],
    ],
    'before|after',
  ],
  [
    'behind the table joins nothing',
    18,
    20,
    [
      ['a', 'b/c'],
      ['d', 'e'],
    ],
    'before|fter',
  ],
  ['from before to behind takes it away', 3, 21, [], 'befter'],
  [
    'into the table empties its cells',
    3,
    12,
    [
      ['', 'c'],
      ['d', 'e'],
    ],
    'bef|after',
  ],
])('a deletion %s', (_name, from, to, rows, text) => {
  const document = memo(['a', 'b/c'], ['d', 'e'])
  const changed = document.compose(keepTablesWhole(document, new Delta().retain(from).delete(to - from)))
  expect(shown(changed)).toEqual(rows)
  const outside = changed.ops.filter(op => !op.attributes && /before|after|fter|bef/.test(String(op.insert)))
  expect(outside.map(op => String(op.insert).trim()).join('|')).toBe(text)
})

test.each([
  ['within', 2, 'fi\n'],
  ['the start of', 0, '\n'],
])(
  'a deletion from %s the first line into a table below the second keeps words and columns apart',
  (_where, from, above) => {
    const document = new Delta().insert('first\n').concat(memo(['a', 'b']))
    const changed = document.compose(keepTablesWhole(document, new Delta().retain(from).delete(16 - from)))
    expect(changed.ops[0]).toEqual({ insert: above })
    expect(shown(changed)).toEqual([['', 'b']])
  },
)
