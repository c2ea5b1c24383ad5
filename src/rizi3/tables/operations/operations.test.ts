import { GapCursor } from '@tiptap/pm/gapcursor'
import type { CellSelection } from '@tiptap/pm/tables'
import { expect, test, vi } from 'vitest'
import { drawTable } from '../../testing/drawTable.ts'
import { openTable } from '../../testing/testTable.ts'
import { alignTableCells } from '../commands/alignTableCells.ts'
import { duplicateTableLine } from '../commands/duplicateLine.ts'
import { mergeCellsOfLine } from '../commands/mergeLine.ts'
import { sortTableLine } from '../commands/sortLine.ts'
import { setCellAttrOnLines } from './cellAttrs.ts'
import { deleteLines } from './deleteLines.ts'
import { insertColumnAt, insertRowAt } from './insertLine.ts'
import { getLineCells } from './lineCells.ts'
import { captureLineIdentity, resolveLineIdentity, trackTableLine } from './lineIdentity.ts'
import { linesSlice } from './lineSlices.ts'
import { moveLinesTo, moveLineTo, planLineReorder } from './moveLines.ts'
import { resolveLineTarget, selectedCells } from './resolveTable.ts'
import { cellSelectionFromCoords, selectWholeLine } from './selectCells.ts'
import { unmergeCellsInLine } from './unmergeCellsInLine.ts'

type TestEditor = ReturnType<typeof openTable>

test.each<[string, string, (editor: TestEditor) => boolean, string | false]>([
  ['adds a first row', 'ab/cd', editor => insertRowAt(editor, 0, 0), '../ab/cd'],
  ['adds no row above a header row', 'AB/cd', editor => insertRowAt(editor, 0, 0), false],
  ['adds plain cells below a header row', 'AB/cd', editor => insertRowAt(editor, 0, 1), 'AB/../cd'],
  ['goes on with the header column', 'AB/Cd', editor => insertRowAt(editor, 0, 1), 'AB/#./Cd'],
  ['adds a last row', 'AB/Cd', editor => insertRowAt(editor, 0, 2), 'AB/Cd/#.'],
  ['adds a column right of a header column', 'AB/Cd', editor => insertColumnAt(editor, 0, 1), 'A#B/C.d'],
  ['adds no column left of a header column', 'Ab/Cd', editor => insertColumnAt(editor, 0, 0), false],
  ['leaves merged cells whole', 'ab/ac/de', editor => insertRowAt(editor, 0, 1), 'ab/ac/../de'],
  [
    'adds a row through a merged cell when asked to',
    'ab/ac/de',
    editor => insertRowAt(editor, 0, 1, { snapOutOfMergedSpan: false }),
    'ab/a./ac/de',
  ],
  ['shrinks a merged cell', 'ab/ac/de', editor => deleteLines(editor, 0, 'row', [0]), 'ac/de'],
  ['deletes a line once', 'abc/def', editor => deleteLines(editor, 0, 'column', [1, 1]), 'ac/df'],
  ['deletes the table with its last lines', 'ab/cd', editor => deleteLines(editor, 0, 'column', [0, 1]), ''],
  [
    'splits all merged cells of a row',
    'aabb/ccdd',
    editor => unmergeCellsInLine(editor, 0, 'row', 0),
    'a.b./ccdd',
  ],
  [
    'splits a header cell into plain ones below',
    'AB/Ac/de',
    editor => unmergeCellsInLine(editor, 0, 'column', 0),
    'AB/.c/de',
  ],
  ['copies a row', 'AB/cd', editor => duplicateTableLine(editor, 0, 'row', 0), 'AB/ab/cd'],
  ['copies a column', 'ab/cd', editor => duplicateTableLine(editor, 0, 'column', 1), 'abb/cdd'],
  ['copies no merged cell', 'ab/ac', editor => duplicateTableLine(editor, 0, 'row', 0), false],
  [
    'sorts a row, empty cells last',
    'Hb.ac/.....',
    editor => sortTableLine(editor, 0, 'row', 0, 'desc'),
    'Hcba./.....',
  ],
  ['sorts a column alone', 'bx/ay', editor => sortTableLine(editor, 0, 'column', 0), 'ax/by'],
  ['has nothing to split', 'ab/cc', editor => unmergeCellsInLine(editor, 0, 'row', 0), false],
  ['moves rows', 'a/b/c/d/e', editor => moveLinesTo(editor, 0, 'row', [1, 2], 1, 4), 'a/d/e/b/c'],
  ['moves rows up', 'a/b/c/d/e', editor => moveLinesTo(editor, 0, 'row', [2, 3], 2, 0), 'c/d/a/b/e'],
  ['cuts no merged cell', 'ab/cd/ed/fg', editor => moveLinesTo(editor, 0, 'row', [0, 1], 0, 3), false],
  [
    'moves beyond a merged cell',
    'ab/cd/ef/eg',
    editor => moveLinesTo(editor, 0, 'row', [0, 1], 0, 2),
    'ef/eg/ab/cd',
  ],
  [
    'moves columns with their merged cells',
    'aab/cde',
    editor => moveLinesTo(editor, 0, 'column', [0, 1], 0, 2),
    'baa/ecd',
  ],
  ['moves a row into the header row', 'AB/cd/ef', editor => moveLineTo(editor, 0, 'row', 2, 0), 'EF/ab/cd'],
  [
    'moves a row with what is merged to it',
    'ab/ac/de',
    editor => moveLineTo(editor, 0, 'row', 0, 2),
    'de/ab/ac',
  ],
])('%s', (_name, before, act, after) => {
  const editor = openTable(before)
  const original = editor.state.doc
  expect(act(editor)).toBe(after !== false)
  expect(drawTable(editor.state.doc)).toBe(after === false ? before : after)
  if (after === false) expect(editor.state.doc).toBe(original)
})

test('a new row takes the caret, and its cells the widths of their columns', () => {
  const editor = openTable('ab/cd')
  setCellAttrOnLines(editor, 0, undefined, [1], 'colwidth', [300])
  insertRowAt(editor, 0, 1)
  expect(editor.state.selection.$from.index(1)).toBe(1)
  expect(getLineCells(editor, 1, 'row').cells.map(({ node }) => node.attrs.colwidth)).toEqual([[180], [300]])
})

test.each<[string, (editor: TestEditor) => unknown]>([
  ['by the menu of the row', editor => mergeCellsOfLine(editor, 0, 'row', 0)],
  [
    'as a selection',
    editor => {
      editor.commands.setCellSelection({ anchorCell: 2, headCell: 12 })
      editor.chain().mergeCells().run()
    },
  ],
])('columns keep their widths when the cells of the only row are merged %s', (_how, merge) => {
  const editor = openTable('abc')
  for (const [column, width] of [60, 70, 80].entries())
    setCellAttrOnLines(editor, 0, undefined, [column], 'colwidth', [width])
  merge(editor)
  expect(getLineCells(editor, 0, 'row').cells[0].node.attrs).toMatchObject({
    colspan: 3,
    colwidth: [60, 70, 80],
  })
})

test('tables grow up to their limits and say so', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const editor = openTable(Array.from({ length: 99 }, () => '.').join('/'))
  expect(insertRowAt(editor, 0, 99)).toBe(true)
  expect(insertRowAt(editor, 0, 100)).toBe(false)
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[TableLimits] 表格行数已达上限 100（当前 100），本次新增已取消。',
  )
})

test('an attribute of a line leaves out cells that reach out of it', () => {
  const editor = openTable('ab/cd/ed')
  const colored = () =>
    getLineCells(editor, 1, 'row').cells.map(({ node }) => node.attrs.backgroundColor as string | null)
  setCellAttrOnLines(editor, 0, 1, undefined, 'backgroundColor', 'red')
  expect(colored()).toEqual(['red', null])
  setCellAttrOnLines(editor, 0, [1, 2], undefined, 'backgroundColor', 'blue')
  expect(colored()).toEqual(['blue', 'blue'])
})

test('a selection over the grid is clamped, and names a line only when it is one', () => {
  const editor = openTable('abc/def')
  editor.view.dispatch(
    cellSelectionFromCoords(
      editor,
      0,
      [
        { row: 1, column: 0 },
        { row: 9, column: 9 },
      ],
      'transaction',
    )!,
  )
  expect(selectedCells(editor.state.selection as CellSelection)).toEqual({
    top: 1,
    bottom: 2,
    left: 0,
    right: 3,
  })
  expect(resolveLineTarget(editor)).toEqual({ orientation: 'row', index: 1 })
  selectWholeLine(editor, 'column', 2, 0)
  expect(resolveLineTarget(editor)).toEqual({ orientation: 'column', index: 2 })
  selectWholeLine(editor, 'row', 0, 0)
  expect(planLineReorder(5, [1, 2], 1, 2)).toBeNull()
})

test('with the last column, the caret goes to the cell before it, and behind a card there', () => {
  const editor = openTable('abc')
  const placeOf = (text: string) => {
    let place = 0
    editor.state.doc.descendants((node, position) => {
      if (node.text === text) place = position
    })
    return place
  }
  editor.commands.setTextSelection(placeOf('c'))
  deleteLines(editor, 0, 'column', [2])
  expect(editor.state.selection.from).toBe(placeOf('b') + 1)
  const { tr, schema } = editor.state
  editor.view.dispatch(
    tr.replaceWith(placeOf('a') - 1, placeOf('a') + 2, schema.nodes.horizontalRule.create()),
  )
  deleteLines(editor, 0, 'column', [1])
  expect(editor.state.selection).toBeInstanceOf(GapCursor)
})

test('when all rows are deleted, the next word has a line of its own', () => {
  const editor = openTable('a/b')
  const below = { type: 'paragraph', content: [{ type: 'text', text: 'below' }] }
  editor.commands.insertContentAt(editor.state.doc.content.size, below)
  editor.commands.setTextSelection(4)
  deleteLines(editor, 0, 'row', [0, 1])
  editor.view.dispatch(editor.state.tr.insertText('x'))
  expect(editor.state.doc.toString()).toBe('doc(paragraph("x"), paragraph("below"))')
})

test('lines are found again after others were added, moved and deleted', () => {
  const editor = openTable('abc/def/ghi')
  const table = () => editor.state.doc.firstChild
  const rows = captureLineIdentity(table(), 'row', [1, 2])!
  const columns = captureLineIdentity(table(), 'column', [2])!
  const tracked = trackTableLine(editor, 0, 'column', 2)!
  insertRowAt(editor, 0, 0)
  insertColumnAt(editor, 0, 0)
  expect(resolveLineIdentity(table(), rows)).toEqual([2, 3])
  expect(resolveLineIdentity(table(), columns)).toEqual([3])
  expect(tracked.resolve()).toBeNull()
  deleteLines(editor, 0, 'row', [0])
  expect(tracked.resolve()).toEqual({ tablePos: 0, index: 3 })
  moveLinesTo(editor, 0, 'row', [1, 2], 1, 0)
  expect(resolveLineIdentity(table(), rows)).toEqual([0, 1])
  deleteLines(editor, 0, 'row', [0, 1])
  expect(resolveLineIdentity(table(), rows)).toBeNull()
})

test('columns that are no neighbours are copied side by side', () => {
  const editor = openTable('abc/def/ghi')
  const slice = linesSlice(editor, 0, 'column', [2, 0])!
  expect(slice.content.content.map(row => row.textContent)).toEqual(['ac', 'df', 'gi'])
})

test('aligns each cell of a line once', () => {
  const editor = openTable('aab/cde')
  editor.commands.setTextSelection(4)
  expect(alignTableCells(editor, 'text', 'center', 0, 'row')).toBe(true)
  expect(alignTableCells(editor, 'text', 'center', 0, 'row')).toBe(false)
  const sides = editor.state.doc.firstChild!.children.map(row =>
    row.children.map(cell => cell.attrs.nodeTextAlign),
  )
  expect(sides).toEqual([
    ['center', 'center'],
    [null, null, null],
  ])
})
