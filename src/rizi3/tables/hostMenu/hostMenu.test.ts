import { expect, test, vi } from 'vitest'
import { drawTable } from '../../testing/drawTable.ts'
import { openTable } from '../../testing/testTable.ts'
import { insertRowAt } from '../operations/insertLine.ts'
import { getLineCells } from '../operations/lineCells.ts'
import { executeTableAction, parseTableAction, type TableAction } from './executeTableAction.ts'
import { getTableActionState } from './tableActionState.ts'

type Place = Parameters<typeof getTableActionState>[1]

const shown = (drawing: string, place: Place) => {
  const { show } = getTableActionState(openTable(drawing), { tablePos: 0, ...place })!
  return Object.entries(show).flatMap(([name, isShown]) => (isShown ? [name] : []))
}

const MARKS = ['toggleBold', 'toggleStrike', 'toggleItalic', 'toggleUnderline']

test.each<[string, string, Place, string[]]>([
  [
    'the first row',
    'ab/cd/ef',
    { rowIndex: 0 },
    [
      'setBgColor',
      'moveRowDown',
      'addRowAbove',
      'addRowBelow',
      'toggleHeaderRow',
      'mergeCells',
      'deleteRow',
      'deleteTable',
      ...MARKS,
    ],
  ],
  [
    'the only column, with a merged cell',
    'a/a/b',
    { colIndex: 0 },
    [
      'setBgColor',
      'addColumnLeft',
      'addColumnRight',
      'toggleHeaderColumn',
      'splitCell',
      'deleteTable',
      ...MARKS,
    ],
  ],
  ['nothing in particular', 'ab/cd', { rowIndex: 7 }, ['setBgColor', 'deleteTable']],
])('the menu for %s offers what can be done there', (_name, drawing, place, expected) => {
  expect(shown(drawing, place)).toEqual(expected)
})

test.each<[string, string, Place, Omit<TableAction, 'rowAnchor' | 'colAnchor'>, string]>([
  ['moves a row up', 'ab/cd', { rowIndex: 1 }, { command: 'moveRowUp' }, 'cd/ab'],
  ['moves a column past merged ones', 'abb/cdd', { colIndex: 0 }, { command: 'moveColumnRight' }, 'bba/ddc'],
  ['adds a row below', 'ab/cd', { rowIndex: 0 }, { command: 'addRowBelow' }, 'ab/../cd'],
  [
    'deletes the row of a merged cell that was named',
    'ab/ac/de',
    { rowIndex: 1 },
    { command: 'deleteRow' },
    'ab/de',
  ],
  [
    'makes a header beside a header column',
    'Ab/Cd',
    { rowIndex: 0 },
    { command: 'toggleHeaderRow' },
    'AB/Cd',
  ],
  [
    'adds a column beside the one it names, also below a title',
    'ttt/abc',
    { colIndex: 0 },
    { command: 'addColumnRight' },
    'tttt/a.bc',
  ],
  ['merges a row', 'ab/cd', { rowIndex: 1 }, { command: 'mergeCells' }, 'ab/cdcd'],
  ['splits one cell', 'aab/aac', { rowIndex: 1, colIndex: 1 }, { command: 'splitCell' }, 'a.b/..c'],
  ['deletes the table', 'ab', { rowIndex: 0 }, { command: 'deleteTable' }, ''],
])('the app %s', (_name, before, place, action, after) => {
  const editor = openTable(before)
  const { rowAnchor, colAnchor } = getTableActionState(editor, { tablePos: 0, ...place })!
  const message = JSON.parse(JSON.stringify({ ...action, rowAnchor, colAnchor }))
  expect(executeTableAction(editor, parseTableAction(message)!)).toBe(true)
  expect(drawTable(editor.state.doc)).toBe(after)
})

test('an action finds its row after others changed the table, and is refused once it makes no sense', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const editor = openTable('ab/cd/ef')
  const second = getTableActionState(editor, { tablePos: 0, rowIndex: 1 })!
  insertRowAt(editor, 0, 0)
  const { rowAnchor } = second
  expect(executeTableAction(editor, { command: 'setBgColor', rowAnchor, bgColor: '#FDEFEF' })).toBe(true)
  expect(getLineCells(editor, 2, 'row').cells.map(({ node }) => node.attrs.backgroundColor)).toEqual([
    '#FDEFEF',
    '#FDEFEF',
  ])
  for (const _row of [1, 2]) executeTableAction(editor, { command: 'moveRowUp', rowAnchor })
  expect(drawTable(editor.state.doc)).toBe('cd/../ab/ef')
  expect(executeTableAction(editor, { command: 'moveRowUp', rowAnchor })).toBe(false)
  expect(warn).toHaveBeenCalled()
  executeTableAction(editor, { command: 'deleteRow', rowAnchor })
  expect(executeTableAction(editor, { command: 'addRowBelow', rowAnchor })).toBe(false)
})

test('the text of a row is made bold, and plain again', () => {
  const editor = openTable('ab/cd')
  const { rowAnchor } = getTableActionState(editor, { tablePos: 0, rowIndex: 0 })!
  const isBold = () => getTableActionState(editor, { tablePos: 0, rowIndex: 0 })!.active.bold
  expect(executeTableAction(editor, { command: 'toggleBold', rowAnchor })).toBe(true)
  expect(isBold()).toBe(true)
  executeTableAction(editor, { command: 'toggleBold', rowAnchor })
  expect(isBold()).toBe(false)
})

test.each([
  null,
  { command: 'format' },
  { command: 'deleteRow', rowAnchor: 3 },
  { command: 'setBgColor', bgColor: {} },
])('a message that is no action does nothing: %j', message => expect(parseTableAction(message)).toBeNull())
