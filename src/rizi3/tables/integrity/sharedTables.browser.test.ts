import type { Editor } from '@tiptap/core'
import { mergeCells } from '@tiptap/pm/tables'
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { receiveUpdate } from '../../collab/binding/receiveUpdate.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { mergeCellsOfLine } from '../commands/mergeLine.ts'
import { sortTableLine } from '../commands/sortLine.ts'
import { toggleTableHeader } from '../commands/toggleHeader.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import { insertColumnAt, insertRowAt } from '../operations/insertLine.ts'
import { moveLineTo } from '../operations/moveLines.ts'
import { type LineOrientation, lineCount, resolveTable, type TableInfo } from '../operations/resolveTable.ts'
import { cellSelectionFromCoords } from '../operations/selectCells.ts'
import { unmergeCellsInLine } from '../operations/unmergeCellsInLine.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const TABLE =
  '<table><tr><td>a</td><td>b</td><td>c</td></tr><tr><td>d</td><td>e</td><td>f</td></tr><tr><td>g</td><td>h</td><td>i</td></tr></table>'

const draw = (editor: Editor) => drawTable(editor.state.doc)

/** The memo once its blocks have their ids and widths. */
function openTables(people: number) {
  const memo = openSharedMemo(people, TABLE)
  settle(memo)
  return memo
}

function settle({ synchronise }: ReturnType<typeof openSharedMemo>, rounds = 4) {
  for (let round = 0; round < rounds; round++) {
    synchronise()
    // What pages answer at once arrives long before anybody's turn to repair, and each repair before the next turn.
    for (const time of [10, 1000, 1000, 1000, 1000]) {
      vi.advanceTimersByTime(time)
      synchronise()
    }
  }
}

test.each<[string, (first: Editor) => void, (second: Editor) => void, string]>([
  [
    'an added column reaches a row that somebody adds meanwhile',
    first => void insertRowAt(first, 0, 1),
    second => void insertColumnAt(second, 0, 1),
    'a.bc/..../d.ef/g.hi',
  ],
  [
    'a deleted column goes from the new row too',
    first => void insertRowAt(first, 0, 1),
    second => void deleteLines(second, 0, 'column', [1]),
    'ac/../df/gi',
  ],
  [
    'a deleted column stays, emptied, where the new row has text in it',
    first => {
      insertRowAt(first, 0, 1)
      first.commands.goToNextCell()
      first.commands.insertContent('x')
    },
    second => void deleteLines(second, 0, 'column', [1]),
    'a.c/.x./d.f/g.i',
  ],
  [
    'a column that is added where another goes keeps what is written in a new row in its columns',
    first => {
      insertRowAt(first, 0, 1)
      put(first, 1, 2, 'x')
    },
    second => {
      deleteLines(second, 0, 'column', [0])
      insertColumnAt(second, 0, 2)
    },
    'bc./.x./ef./hi.',
  ],
  [
    'what is written in a new row stays in its column when one goes, one comes and the titles become a header row',
    first => {
      insertRowAt(first, 0, 1)
      put(first, 1, 2, 'x')
    },
    second => {
      toggleTableHeader(second, 0, 'row')
      deleteLines(second, 0, 'column', [0])
      insertColumnAt(second, 0, 2)
    },
    'BC#/.x./ef./hi.',
  ],
  [
    'a moved column takes along what somebody writes meanwhile in a new row',
    first => {
      insertRowAt(first, 0, 1)
      first.commands.insertContent('x')
    },
    second => void moveLineTo(second, 0, 'column', 0, 2),
    'bca/..x/efd/hig',
  ],
  [
    'a column that is added while its neighbour is sorted stays beside it',
    first => void sortTableLine(first, 0, 'column', 0, 'desc'),
    second => void insertColumnAt(second, 0, 0),
    '.gbc/.def/.ahi',
  ],
])('%s', (_name, actOfFirst, actOfSecond, expected) => {
  const memo = openTables(3)
  const [first, second] = memo.editors
  actOfFirst(first)
  actOfSecond(second)
  settle(memo)
  expect(memo.editors.map(draw)).toEqual([expected, expected, expected])
  first.commands.undo()
  second.commands.undo()
  settle(memo)
  expect(new Set(memo.editors.map(draw)).size).toBe(1)
  expect(resolveTable(first, 0)!.map.problems).toBeNull()
})

const put = (editor: Editor, row: number, column: number, text: string) => {
  const { start, map } = resolveTable(editor, 0)!
  editor.view.dispatch(editor.state.tr.insertText(text, start + map.map[row * map.width + column] + 2))
}

test.each<[LineOrientation, number, number, number, string, string]>([
  ['column', 2, 0, 1, 'baxy/ed/hg', 'axyb/de/gh'],
  ['column', 2, 1, 0, 'baxy/ed/hg', 'axyb/de/gh'],
  ['column', 3, 0, 2, 'bcaxy/efd/hig', 'axybc/def/ghi'],
  // Undo leaves a row in which others have written since.
  ['row', 3, 0, 2, 'def/ghi/axybc', 'def/ghi/axybc'],
])(
  'who types in a %s is not disturbed when a colleague moves one (%i columns, %i to %i)',
  (orientation, columns, from, to, expected, undone) => {
    const memo = openTables(2)
    const [mover, writer] = memo.editors
    if (columns === 2) deleteLines(writer, 0, 'column', [2])
    settle(memo)
    const { start, map } = resolveTable(writer, 0)!
    const caret = start + map.map[0] + 3
    writer.commands.setTextSelection(caret)
    const head = Y.relativePositionToJSON(relativePositionAt(writer.state, caret)!)
    awarenessOf(memo.copies[0])
      .getStates()
      .set(memo.copies[1].clientID, { cursor: { anchor: head, head } })

    const type = (text: string) => writer.view.dispatch(writer.state.tr.insertText(text))
    type('x')
    moveLineTo(mover, 0, orientation, from, to)
    settle(memo)
    type('y')
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected])
    mover.commands.undo()
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([undone, undone])
  },
)

test.each<[string, (writer: Editor) => void, string]>([
  [
    'the moved column',
    writer => {
      const { start, map } = resolveTable(writer, 0)!
      writer.commands.setTextSelection(start + map.map[0] + 3)
    },
    'bcay/efd/hig',
  ],
  [
    'a new row',
    writer => {
      insertRowAt(writer, 0, 1)
      writer.commands.insertContent('x')
    },
    'bca/..xy/efd/hig',
  ],
])(
  'a caret in %s goes with its cell where the colleague who moves a column cannot know of it',
  (_place, write, expected) => {
    const memo = openTables(2)
    const [mover, writer] = memo.editors
    write(writer)
    moveLineTo(mover, 0, 'column', 0, 2)
    settle(memo)
    writer.view.dispatch(writer.state.tr.insertText('y'))
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected])
  },
)

test('a column that a colleague adds beside a moved one stays whole, wherever their caret is', () => {
  for (const row of [0, 1, 2]) {
    const memo = openTables(2)
    const [mover, writer] = memo.editors
    const { start, map } = resolveTable(writer, 0)!
    const head = Y.relativePositionToJSON(
      relativePositionAt(writer.state, start + map.map[row * map.width] + 3)!,
    )
    awarenessOf(memo.copies[0])
      .getStates()
      .set(memo.copies[1].clientID, { cursor: { anchor: head, head } })
    moveLineTo(mover, 0, 'column', 0, 1)
    insertColumnAt(writer, 0, 1)
    settle(memo)
    const [drawn] = memo.editors.map(draw)
    expect(new Set(drawn.split('/').map(letters => letters.indexOf('.'))).size).toBe(1)
  }
})

const deleteRow = (editor: Editor) => deleteLines(editor, 0, 'row', [1])
const deleteColumn = (editor: Editor) => deleteLines(editor, 0, 'column', [1])
const moveFirstRow = (editor: Editor) => moveLineTo(editor, 0, 'row', 0, 2)
const moveColumn = (editor: Editor) => moveLineTo(editor, 0, 'column', 0, 2)
const addColumn = (editor: Editor) => insertColumnAt(editor, 0, 1)

test.each<[string, (one: Editor) => unknown, (other: Editor) => unknown, string, string]>([
  ['row, and a column was moved', deleteRow, moveColumn, 'bca/efd/hig', 'abc/def/ghi'],
  ['row, and a column was added', deleteRow, addColumn, 'a.bc/d.ef/g.hi', 'abc/def/ghi'],
  [
    'row, and a column was deleted',
    deleteRow,
    editor => deleteLines(editor, 0, 'column', [0]),
    '.bc/def/.hi',
    'abc/def/ghi',
  ],
  [
    'column, and a row was moved',
    deleteColumn,
    editor => moveLineTo(editor, 0, 'row', 0, 2),
    'def/ghi/abc',
    'def/ghi/abc',
  ],
  [
    'column, and a row was added',
    deleteColumn,
    editor => insertRowAt(editor, 0, 1),
    'abc/.../def/ghi',
    'abc/def/ghi',
  ],
  [
    'column, and another was moved',
    deleteColumn,
    editor => moveLineTo(editor, 0, 'column', 0, 1),
    'bca/efd/hig',
    'abc/def/ghi',
  ],
])(
  'values return to their lines when somebody brings back a deleted %s',
  (_name, remove, change, expected, before) => {
    const memo = openTables(2)
    const [one, other] = memo.editors
    remove(one)
    settle(memo)
    change(other)
    settle(memo)
    one.commands.undo()
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected])
    if (remove === deleteRow) {
      one.commands.redo()
      settle(memo)
      one.commands.undo()
      settle(memo)
      expect(memo.editors.map(draw)).toEqual([expected, expected])
    }
    other.commands.undo()
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([before, before])
  },
)

test('who moves a row back leaves a column deleted that a colleague has deleted meanwhile', () => {
  const memo = openTables(2)
  const [one, other] = memo.editors
  moveLineTo(one, 0, 'row', 2, 0)
  settle(memo)
  deleteLines(other, 0, 'column', [0])
  settle(memo)
  one.commands.undo()
  settle(memo)
  expect(memo.editors.map(draw).join()).not.toMatch(/[ad]/)
})

const insertWrittenRow = (editor: Editor) => {
  insertRowAt(editor, 0, 1)
  for (const [column, letter] of [...'xyz'].entries()) put(editor, 1, column, letter)
}
const mergeFirstColumn = (editor: Editor) => void mergeCellsOfLine(editor, 0, 'column', 0)
const makeHeaderRow = (editor: Editor) => toggleTableHeader(editor, 0, 'row')
const sortFirstRow = (editor: Editor) => sortTableLine(editor, 0, 'row', 0, 'desc')
/** Merges the first two columns from a row on. */
const mergeFrom = (row: number) => (editor: Editor) => {
  const ends = [
    { row, column: 0 },
    { row: 2, column: 1 },
  ]
  mergeCells(cellSelectionFromCoords(editor, 0, ends)!, editor.view.dispatch)
}
const mergeFour = mergeFrom(1)
const mergeTwoColumns = mergeFrom(0)

test.each<[string, (one: Editor) => unknown, (other: Editor) => unknown, string]>([
  [
    'the titles become a header row and their first column is deleted',
    makeHeaderRow,
    editor => deleteLines(editor, 0, 'column', [0]),
    'ABC/.ef/.hi',
  ],
  [
    'the titles become a header row and their last column is deleted',
    makeHeaderRow,
    editor => deleteLines(editor, 0, 'column', [2]),
    'ABC/de./gh.',
  ],
  ['a row is sorted and another is added', sortFirstRow, insertWrittenRow, 'cba/xyz/def/ghi'],
  [
    'letters follow their cell into a header column and another column goes from a new row',
    editor => {
      insertRowAt(editor, 0, 1)
      put(editor, 3, 0, 'x')
    },
    editor => {
      toggleTableHeader(editor, 0, 'column')
      deleteLines(editor, 0, 'column', [2])
    },
    'Ab/../De/XGh',
  ],
  [
    'cells are merged and their first row is deleted',
    mergeFour,
    editor => deleteLines(editor, 0, 'row', [1]),
    'abc/ghi',
  ],
  [
    'cells are merged and their first column is deleted',
    mergeFour,
    editor => deleteLines(editor, 0, 'column', [0]),
    'bc/ef/hi',
  ],
  [
    'cells are merged and their last column is deleted',
    mergeFour,
    editor => deleteLines(editor, 0, 'column', [1]),
    'ac./deghdeghf/deghdeghi',
  ],
  [
    'two cells of a row are merged and the first column is deleted',
    editor => {
      const cells = [0, 1].map(column => ({ row: 0, column }))
      mergeCells(cellSelectionFromCoords(editor, 0, cells)!, editor.view.dispatch)
    },
    editor => deleteLines(editor, 0, 'column', [0]),
    'bc/ef/hi',
  ],
  [
    'a column is merged and its first row is deleted',
    mergeFirstColumn,
    editor => deleteLines(editor, 0, 'row', [0]),
    'def/ghi',
  ],
  [
    'a row is merged and its first column is deleted',
    editor => mergeCellsOfLine(editor, 0, 'row', 0),
    editor => deleteLines(editor, 0, 'column', [0]),
    'bc/ef/hi',
  ],
  [
    'what is written in merged cells is in a row that stays',
    editor => {
      mergeFour(editor)
      editor.commands.setTextSelection(findText(editor, 'h') + 1)
      editor.commands.insertContent('x')
      editor.commands.enter()
      editor.commands.insertContent('y')
    },
    editor => deleteLines(editor, 0, 'row', [1]),
    'abc/ghxyi',
  ],
  [
    'cells are merged and another row is moved between them',
    mergeFour,
    editor => moveLineTo(editor, 0, 'row', 0, 1),
    'deghdeghf/abc/..i',
  ],
  ['a column is merged and a row is added in it', mergeFirstColumn, insertWrittenRow, 'adgbc/xyz/.ef/.hi'],
  [
    'a row is moved and a column is deleted',
    moveFirstRow,
    editor => deleteLines(editor, 0, 'column', [0]),
    '.ef/.hi/abc',
  ],
  [
    'a row is added and a column is deleted',
    insertWrittenRow,
    editor => deleteLines(editor, 0, 'column', [0]),
    '.bc/xyz/.ef/.hi',
  ],
])('values stay in their columns when %s', (_name, actOfOne, actOfOther, expected) => {
  // The first of them wrote the table.
  for (const order of [
    [0, 1],
    [1, 0],
  ]) {
    const memo = openTables(2)
    const [one, other] = order.map(person => memo.editors[person])
    actOfOne(one)
    actOfOther(other)
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected])
  }
})

test.each<[string, (editor: Editor) => unknown]>([
  ['moves a row', moveFirstRow],
  ['adds a row', insertWrittenRow],
  ['makes a header row', makeHeaderRow],
  ['deletes it, too', editor => deleteLines(editor, 0, 'column', [1])],
])('a deleted column returns whole and once when a colleague %s meanwhile', (_name, change) => {
  for (const [first, last] of [
    [0, 1],
    [1, 0],
  ]) {
    const memo = openTables(2)
    deleteLines(memo.editors[0], 0, 'column', [1])
    change(memo.editors[1])
    settle(memo)
    for (const person of [first, last]) {
      memo.editors[person].commands.undo()
      settle(memo)
    }
    const rows = memo.editors.map(editor => draw(editor).toLowerCase().split('/').sort())
    expect(rows).toEqual(Array(2).fill(['abc', 'def', 'ghi']))
  }
})

test.each<[string, (editor: Editor) => unknown]>([
  ['deletes their first row', editor => deleteLines(editor, 0, 'row', [1])],
  ['deletes their first column', editor => deleteLines(editor, 0, 'column', [0])],
  ['moves their first row', editor => moveLineTo(editor, 0, 'row', 1, 0)],
  ['moves their first column', moveColumn],
  ['moves a row between them', editor => moveLineTo(editor, 0, 'row', 0, 1)],
  ['makes them a header column', editor => toggleTableHeader(editor, 0, 'column')],
  ['merges others with them', mergeFirstColumn],
])('the texts of merged cells stay, once, when a colleague %s meanwhile and both undo', (_name, change) => {
  // The first of them wrote the table.
  for (const merger of [0, 1]) {
    for (const first of [0, 1]) {
      const memo = openTables(2)
      mergeFour(memo.editors[merger])
      change(memo.editors[1 - merger])
      settle(memo)
      for (const person of [first, 1 - first]) {
        while (memo.editors[person].commands.undo()) settle(memo)
      }
      const letters = memo.editors.map(({ state }) => [...state.doc.textContent].sort().join(''))
      expect(letters).toEqual(['abcdefghi', 'abcdefghi'])
    }
  }
})

test.each<[string, (one: Editor) => unknown, (other: Editor) => unknown, string]>([
  ['make the titles a header row', makeHeaderRow, makeHeaderRow, 'ABC/def/ghi'],
  ['move a row', moveFirstRow, moveFirstRow, 'def/ghi/abc'],
  ['move a column', moveColumn, moveColumn, 'bca/efd/hig'],
  [
    'move a row to different places',
    moveFirstRow,
    editor => moveLineTo(editor, 0, 'row', 0, 1),
    'def/abc/ghi|def/ghi/abc',
  ],
  ['make a header row and move a column', makeHeaderRow, moveColumn, 'BCA/efd/hig'],
  ['merge cells', mergeFirstColumn, mergeFirstColumn, 'adgbc/adgef/adghi'],
  ['delete a row', deleteRow, deleteRow, 'abc/ghi'],
  ['delete a column', deleteColumn, deleteColumn, 'ac/df/gi'],
  [
    'merge two columns and move a row of them',
    mergeTwoColumns,
    editor => moveLineTo(editor, 0, 'row', 1, 2),
    'abdeghabdeghc/abdeghabdeghi/..f|abghabghc/abghabghi/def',
  ],
])('nothing stands twice when two people %s', (_name, actOfOne, actOfOther, expected) => {
  for (const first of [0, 1]) {
    const memo = openTables(3)
    for (const [at, copy] of memo.copies.entries()) copy.clientID = 2 ** 31 + at
    const [one, other] = memo.editors
    actOfOne(one)
    actOfOther(other)
    memo.exchange(memo.copies[first])
    settle(memo)
    const drawn = memo.editors.map(draw)
    expect(new Set(drawn).size).toBe(1)
    expect(drawn[0]).toMatch(new RegExp(`^(${expected})$`))
    for (const editor of [one, other]) {
      editor.commands.undo()
      settle(memo)
    }
    expect(memo.editors.map(({ state }) => [...state.doc.textContent].sort().join(''))).toEqual(
      Array(3).fill('abcdefghi'),
    )
  }
})

function findText({ state }: Editor, text: string): number {
  let found = -1
  state.doc.descendants((node, pos) => {
    if (node.text === text) found = pos
  })
  return found
}
const writeAt = (editor: Editor, row: number, column: number, edit: (pos: number) => void) => {
  const { start, map } = resolveTable(editor, 0)!
  edit(start + map.map[row * map.width + column] + 2)
}
const replaceLetter = (editor: Editor) =>
  writeAt(editor, 0, 0, at => editor.view.dispatch(editor.state.tr.insertText('x', at, at + 1)))
const addLetters = (editor: Editor) =>
  writeAt(editor, 0, 0, at => editor.view.dispatch(editor.state.tr.insertText('xy', at + 1)))
const addLine = (editor: Editor) =>
  writeAt(editor, 0, 0, at => {
    editor.commands.setTextSelection(at + 1)
    editor.commands.enter()
    editor.commands.insertContent('x')
  })

test.each<[string, (writer: Editor) => void, (other: Editor) => void, string]>([
  ['its column moves', addLetters, other => moveLineTo(other, 0, 'column', 0, 2), 'bcaxy/efd/hig'],
  ['its row moves', addLetters, other => moveLineTo(other, 0, 'row', 0, 2), 'def/ghi/axybc'],
  [
    'its column is sorted',
    addLetters,
    other => sortTableLine(other, 0, 'column', 0, 'desc'),
    'gbc/def/axyhi',
  ],
  ['its row becomes a header', addLetters, other => toggleTableHeader(other, 0, 'row'), 'AXYBC/def/ghi'],
  [
    'its cell is merged',
    addLetters,
    other => mergeCellsOfLine(other, 0, 'column', 0),
    'axydgbc/axydgef/axydghi',
  ],
  [
    'its cell is merged into another',
    editor => put(editor, 1, 0, 'xy'),
    other => mergeCellsOfLine(other, 0, 'column', 0),
    'axydgbc/axydgef/axydghi',
  ],
  [
    'its column moves, in place of a letter',
    replaceLetter,
    other => moveLineTo(other, 0, 'column', 0, 2),
    'bcx/efd/hig',
  ],
  ['its column moves, in a new line', addLine, other => moveLineTo(other, 0, 'column', 0, 2), 'bcax/efd/hig'],
  [
    'its column moves and others write there, too',
    replaceLetter,
    other => {
      moveLineTo(other, 0, 'column', 0, 2)
      put(other, 0, 2, 'n')
    },
    'bcnax/efd/hig',
  ],
  [
    'its row moves, with cells merged into it',
    mergeFirstColumn,
    other => moveLineTo(other, 0, 'row', 0, 2),
    '.ef./.hi./adgbc.',
  ],
  [
    'its row becomes a header, with cells merged into it',
    mergeFirstColumn,
    other => toggleTableHeader(other, 0, 'row'),
    'ADGBC/ADGef/ADGhi',
  ],
  [
    'its column moves, with cells merged into it',
    editor => mergeCellsOfLine(editor, 0, 'row', 0),
    other => moveLineTo(other, 0, 'column', 0, 2),
    'abcabcabc/efd/hig',
  ],
])('what somebody writes offline in a cell stays when %s', (_name, write, change, expected) => {
  for (const firstToConnect of [1, 0]) {
    const memo = openTables(3)
    const [writer, other] = memo.editors
    write(writer)
    change(other)
    memo.exchange(memo.copies[firstToConnect])
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected, expected])
  }
})

test.each([
  ['with a letter on its way', 'x', 'agxy'],
  ['before the first letter', '', 'agy'],
])('who types in an empty cell goes on in the cell that it is merged into, %s', (_name, first, merged) => {
  const memo = openTables(2)
  const [writer, other] = memo.editors
  writeAt(writer, 1, 0, at => writer.commands.deleteRange({ from: at, to: at + 1 }))
  settle(memo)
  writeAt(writer, 1, 0, at => writer.commands.setTextSelection(at))
  const type = (text: string) => writer.view.dispatch(writer.state.tr.insertText(text))
  type(first)
  mergeCellsOfLine(other, 0, 'column', 0)
  memo.exchange(memo.copies[1])
  settle(memo)
  type('y')
  settle(memo)
  const expected = `${merged}bc/${merged}ef/${merged}hi`
  expect(memo.editors.map(draw)).toEqual([expected, expected])
})

test('what somebody has written in an empty cell goes into the cell that a colleague merged it into, and back with undo', () => {
  const memo = openTables(3)
  const [writer, other] = memo.editors
  writeAt(writer, 1, 0, at => writer.commands.deleteRange({ from: at, to: at + 1 }))
  settle(memo)
  put(writer, 1, 0, 'xy')
  mergeCellsOfLine(other, 0, 'column', 0)
  memo.exchange(memo.copies[0])
  const expectAll = (expected: string) => {
    settle(memo)
    expect(memo.editors.map(draw)).toEqual([expected, expected, expected])
  }
  expectAll('agxybc/agxyef/agxyhi')
  other.commands.undo()
  expectAll('abc/xyef/ghi')
})

test.each([
  ['a merged cell reaches down', '<tr><td rowspan="2">a<td>b<tr><td>c<td>d', 'ab./acd'],
  ['a merged title is wide', '<tr><th colspan="2">a<th>b<tr><td>c<td>d', 'AAB/cd.'],
])(
  'a table that comes without some cells keeps values below their titles where %s',
  (_name, rows, expected) => {
    const memo = openSharedMemo(1, `<table>${rows}</table>`)
    settle(memo)
    expect(draw(memo.editors[0])).toBe(expected)
  },
)

test('a merged column stays when a colleague has deleted the one before it, which was merged with it', () => {
  const memo = openTables(2)
  const [merger, other] = memo.editors
  mergeTwoColumns(merger)
  deleteLines(other, 0, 'column', [0])
  memo.exchange(memo.copies[1])
  settle(memo)
  expect(memo.editors.map(draw)).toEqual(['bc/ef/hi', 'bc/ef/hi'])
})

test('who types in a merged cell goes on there when a colleague deletes its first row', () => {
  for (const first of [0, 1]) {
    const memo = openTables(2)
    const [writer, other] = memo.editors
    mergeFour(writer)
    writer.commands.setTextSelection(findText(writer, 'h') + 1)
    for (const letter of '1234') {
      writer.view.dispatch(writer.state.tr.insertText(letter))
      if (letter === '1') deleteLines(other, 0, 'row', [1])
      memo.exchange(memo.copies[first])
      memo.exchange(memo.copies[1 - first])
    }
    settle(memo)
    expect(memo.editors.map(draw)).toEqual(['abc/gh1234i', 'abc/gh1234i'])
  }
})

test('a merged cell ends with its rows when a colleague deletes the first of them right after the merge', () => {
  for (const merger of [0, 1]) {
    const memo = openTables(2)
    mergeCells(
      cellSelectionFromCoords(memo.editors[merger], 0, [
        { row: 0, column: 0 },
        { row: 1, column: 0 },
      ])!,
      memo.editors[merger].view.dispatch,
    )
    memo.synchronise()
    deleteLines(memo.editors[1 - merger], 0, 'row', [0])
    settle(memo)
    expect(memo.editors.map(draw)).toEqual(['adef/ghi', 'adef/ghi'])
  }
})

test('whoever writes in a table that two slow connections keep uneven makes it even', () => {
  const memo = openTables(2)
  const [one, other] = memo.editors
  insertColumnAt(other, 0, 2)
  insertColumnAt(one, 0, 3)
  insertColumnAt(one, 0, 2)
  insertRowAt(one, 0, 3)
  // Both pages repair the table before they hear of each other, and that makes it uneven again.
  const exchangeLate = (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      memo.synchronise()
      vi.advanceTimersByTime(5000)
    }
    memo.synchronise()
  }
  exchangeLate(5)
  expect(draw(one)).toContain('?')
  one.view.dispatch(one.state.tr.insertText('x', 4))
  const expected = draw(one)
  expect(expected).not.toContain('?')
  exchangeLate(3)
  expect(memo.editors.map(draw)).toEqual([expected, expected])
})

test('cells whose spans together exceed what a table can have are single ones from the start', () => {
  const memo = openTables(2)
  const table = memo.copies[0].getXmlFragment('default').get(0) as Y.XmlElement
  memo.copies[0].transact(() => {
    for (const cell of table.toArray().flatMap(row => (row as Y.XmlElement).toArray() as Y.XmlElement[]))
      for (const span of ['colspan', 'rowspan']) cell.setAttribute(span, 100 as unknown as string)
  })
  memo.synchronise()
  expect(memo.editors.map(draw)).toEqual(['abc/def/ghi', 'abc/def/ghi'])
  insertColumnAt(memo.editors[1], 0, 1)
  settle(memo)
  expect(memo.editors.map(draw)).toEqual(['a.bc/d.ef/g.hi', 'a.bc/d.ef/g.hi'])
})

test('a new column stands between the same cells of a row that becomes a header meanwhile', () => {
  for (const headerFirst of [true, false]) {
    const memo = openTables(2)
    for (const [at, copy] of memo.copies.entries()) copy.clientID = 2 ** 31 + at
    const [first, second] = memo.editors
    toggleTableHeader(headerFirst ? first : second, 0, 'row')
    const other = headerFirst ? second : first
    insertColumnAt(other, 0, 1)
    put(other, 0, 1, 'x')
    settle(memo)
    expect(memo.editors.map(draw)).toEqual(['AxBC/d.ef/g.hi', 'AxBC/d.ef/g.hi'])
  }
})

test('undoing a column takes it from a row, too, that somebody added meanwhile', () => {
  const memo = openTables(2)
  const [first, second] = memo.editors
  insertRowAt(first, 0, 1)
  put(first, 1, 2, 'x')
  asOneUndoStep(second, () => insertColumnAt(second, 0, 0))
  settle(memo)
  expect(draw(first)).toBe('.abc/...x/.def/.ghi')
  second.commands.undo()
  vi.advanceTimersByTime(200)
  settle(memo)
  expect(memo.editors.map(draw)).toEqual(['abc/..x/def/ghi', 'abc/..x/def/ghi'])
})

test.each([
  ['one row at the top', [0], 'xyz./abcn/def./ghi.'],
  ['one row at the end', [3], 'abcn/def./ghi./xyz.'],
  ['two rows at the end', [3, 4], 'abcn/def./ghi./xyz./uvw.'],
])('a new column, written in at once, reaches %s', (_name, rows, expected) => {
  const memo = openTables(2)
  const [first, second] = memo.editors
  for (const [at, row] of rows.entries()) {
    insertRowAt(first, 0, row)
    for (const [column, letter] of ['xyz', 'uvw'][at].split('').entries()) put(first, row, column, letter)
  }
  insertColumnAt(second, 0, 3)
  memo.exchange(memo.copies[0])
  memo.exchange(memo.copies[1])
  // The second has the new rows, and the first hasn't heard of the column.
  second.commands.insertContent('n')
  asOneUndoStep(second, () => second.commands.enter())
  second.commands.undo()
  vi.advanceTimersByTime(5000)
  settle(memo)
  expect(memo.editors.map(draw)).toEqual([expected, expected])
})

/** Puts a slow server between the copies of a memo: in both directions, messages wait until they are delivered. */
function slowDown({ copies }: ReturnType<typeof openSharedMemo>) {
  const server = new Y.Doc({ gc: false })
  Y.applyUpdate(server, Y.encodeStateAsUpdate(copies[0]))
  const lines = copies.map((copy, at) => {
    copy.clientID = 2 ** 31 - at * 2 ** 29
    const line = { up: [] as Uint8Array[], down: [] as Uint8Array[] }
    copy.on('update', (update: Uint8Array, origin: unknown) => origin !== server && line.up.push(update))
    server.on('update', (update: Uint8Array) => line.down.push(update))
    return line
  })

  function deliver(person: number, direction: 'up' | 'down'): boolean {
    const update = lines[person][direction].shift()
    if (!update) return false
    if (direction === 'up') Y.applyUpdate(server, update)
    else receiveUpdate(copies[person], update, () => Y.applyUpdate(copies[person], update, server))
    return true
  }

  /** Returns false where pages answer each other for ever. */
  function deliverAll(): boolean {
    const deliverNext = () =>
      lines.flatMap((_, person) => [deliver(person, 'up'), deliver(person, 'down')]).includes(true)
    for (let round = 0; round < 100; round++) if (!deliverNext()) return true
    return false
  }
  return { deliver, deliverAll }
}

test('pages come to rest when two people move the same row, and one of them a column', () => {
  const memo = openTables(2)
  const { deliverAll } = slowDown(memo)
  for (const editor of memo.editors) moveLineTo(editor, 0, 'row', 0, 1)
  moveLineTo(memo.editors[0], 0, 'column', 1, 0)
  expect(deliverAll()).toBe(true)
})

test.each([0, 3])(
  'who writes within a word goes on there when its row becomes a header (%i messages late)',
  late => {
    const memo = openTables(2)
    const { deliver, deliverAll } = slowDown(memo)
    const [other, writer] = memo.editors
    writeAt(writer, 0, 0, at => {
      writer.view.dispatch(writer.state.tr.insertText('b', at))
      writer.commands.setTextSelection(at + 1)
    })
    deliverAll()
    const type = (text: string) => writer.view.dispatch(writer.state.tr.insertText(text))
    type('1')
    type('2')
    toggleTableHeader(other, 0, 'row')
    for (let message = 0; message < late; message++) deliver(1, 'up')
    deliver(0, 'up')
    while (deliver(1, 'down')) {}
    type('3')
    deliverAll()
    type('4')
    deliverAll()
    expect(memo.editors.map(draw)).toEqual(['B1234ABC/def/ghi', 'B1234ABC/def/ghi'])
  },
)

test.each([
  ['column', 1, 'dyef/g.hi/axbc'],
  ['columns', 2, 'd.yef/g..hi/a.xbc'],
])(
  'what somebody writes in new %s stays in a row that a colleague moves meanwhile',
  (_what, count, expected) => {
    for (const isMoverFirst of [true, false]) {
      const memo = openTables(3)
      const { deliver, deliverAll } = slowDown(memo)
      const [mover, writer] = memo.editors
      moveLineTo(mover, 0, 'row', 0, 2)
      for (let added = 0; added < count; added++) insertColumnAt(writer, 0, 1)
      put(writer, 0, count, 'x')
      put(writer, 1, count, 'y')
      while (deliver(isMoverFirst ? 0 : 1, 'up')) {}
      deliverAll()
      settle(memo)
      expect(memo.editors.map(draw)).toEqual(Array(3).fill(expected))
    }
  },
)

test('what somebody writes in a row that a colleague deletes meanwhile comes back with the row', () => {
  for (const first of [0, 1]) {
    const memo = openTables(3)
    const [deleter, writer] = memo.editors
    asOneUndoStep(deleter, () => deleteLines(deleter, 0, 'row', [1]))
    put(writer, 1, 1, 'x')
    memo.exchange(memo.copies[first])
    settle(memo)
    expect.soft(memo.editors.map(draw)).toEqual(Array(3).fill('abc/ghi'))
    deleter.commands.undo()
    settle(memo)
    expect.soft(memo.editors.map(draw), String(first)).toEqual(Array(3).fill('abc/dxef/ghi'))
  }
})

test('letters stand in their cells once and in order, however slowly they and the changes of a colleague travel', () => {
  const moment = fc.record({
    person: fc.nat(2),
    kind: fc.constantFrom(...'type type type type column row header up up up down down down'.split(' ')),
    at: fc.nat(2),
    to: fc.nat(2),
  })
  const moments = fc.array(moment, { size: 'max', maxLength: 30 })
  const histories = fc.property(moments, fc.boolean(), (moments, allMove) => {
    const memo = openTables(3)
    const { deliver, deliverAll } = slowDown(memo)
    const typed = new Map<string, string>()
    for (const { person, kind, at, to } of moments) {
      const mover = memo.editors[allMove ? person : 0]
      if (kind === 'up' || kind === 'down') deliver(person, kind)
      else if (kind === 'header') toggleTableHeader(mover, 0, 'row')
      else if (kind !== 'type') moveLineTo(mover, 0, kind as LineOrientation, at, to)
      else if (person) {
        const editor = memo.editors[person]
        // Each of them has cells of their own.
        const cell = person === 1 ? 'a' : 'e'
        const letter = String.fromCharCode(0x4e00 + [...typed.values()].join('').length)
        let end = 0
        editor.state.doc.descendants((node, pos) => {
          if (node.isTextblock && node.textContent.startsWith(cell)) end = pos + 1 + node.content.size
        })
        editor.view.dispatch(editor.state.tr.insertText(letter, end))
        typed.set(cell, (typed.get(cell) ?? cell) + letter)
      }
    }
    expect(deliverAll()).toBe(true)
    const cells = memo.editors.map(({ state }) => {
      const texts: string[] = []
      state.doc.descendants(node => void (node.isTextblock && texts.push(node.textContent)))
      return texts.sort()
    })
    for (const editor of memo.editors) editor.destroy()
    document.body.replaceChildren()
    const expected = [...'abcdefghi'].map(cell => typed.get(cell) ?? cell).sort()
    // Two people who make the same move at once find the moved cells twice.
    const signs = cells.map(texts => [...new Set(allMove ? texts.join('') : texts)].sort())
    const expectedSigns = allMove ? [...expected.join('')].sort() : expected
    expect(signs).toEqual([expectedSigns, expectedSigns, expectedSigns])
  })
  fc.assert(histories, randomRuns(40))
})

const KINDS =
  'insert insert delete type type type move header merge split sort undo redo meet send wait'.split(' ')
const place = fc.nat(4)
const step = fc.record({
  person: fc.nat(2),
  kind: fc.constantFrom(...KINDS),
  orientation: fc.constantFrom<LineOrientation>('row', 'column'),
  at: place,
  to: place,
})
type Step = typeof step extends fc.Arbitrary<infer T> ? T : never

/** The header cells name the columns. Whatever is typed begins with the name of its column. */
const NAMED =
  '<table><tr><th>A</th><th>B</th><th>C</th></tr><tr><td></td><td></td><td></td></tr><tr><td></td><td></td><td></td></tr></table>'

function namesOf({ node, map }: TableInfo): string[] {
  return map.map.slice(0, map.width).map(cell => node.nodeAt(cell)!.textContent)
}

const ACTIONS: Record<string, (editor: Editor, table: TableInfo, step: Step, name: string) => unknown> = {
  insert(editor, { map }, { orientation, at }, name) {
    if (orientation === 'row') insertRowAt(editor, 0, at + 1)
    else if (insertColumnAt(editor, 0, at)) put(editor, 0, Math.min(at, map.width), name)
  },
  delete(editor, table, { orientation, at }) {
    const isRow = orientation === 'row'
    if (lineCount(table, orientation) > (isRow ? 2 : 1))
      deleteLines(editor, 0, orientation, [at + Number(isRow)])
  },
  move: (editor, _table, { orientation, at, to }) =>
    orientation === 'row'
      ? moveLineTo(editor, 0, 'row', at + 1, to + 1)
      : moveLineTo(editor, 0, 'column', at, to),
  merge(editor, { map }, { at, to }) {
    const cells = [at + 1, at + 2].map(row => ({ row, column: to }))
    const selected = at + 2 < map.height && cellSelectionFromCoords(editor, 0, cells)
    if (selected) mergeCells(selected, editor.view.dispatch)
  },
  header: (editor, _table, { orientation }) => toggleTableHeader(editor, 0, orientation),
  split: (editor, _table, { at }) => unmergeCellsInLine(editor, 0, 'column', at),
  sort: (editor, _table, { at }) => sortTableLine(editor, 0, 'column', at),
  type(editor, table, { at, to }) {
    const row = Math.min(at + 1, table.map.height - 1)
    const column = Math.min(to, table.map.width - 1)
    const name = namesOf(table)[column]
    if (row && name) put(editor, row, column, `${name};`)
  },
  undo: editor => editor.commands.undo(),
  redo: editor => editor.commands.redo(),
}

test('tables stay rectangular, the same for everybody, and every text in its column', () => {
  const histories = fc.property(
    fc.integer({ min: 2, max: 3 }),
    // Cells shift in their row where some are merged while somebody adds a row between them, and where somebody makes a header
    // row and undoes that while a column is added.
    fc.boolean(),
    fc.array(step, { size: 'max', maxLength: 25 }),
    (people, mayShift, steps) => {
      const memo = openSharedMemo(people, NAMED)
      settle(memo)
      const story = []
      for (const [number, step] of steps.entries()) {
        const editor = memo.editors[step.person % people]
        const table = resolveTable(editor, 0)
        if (step.kind === 'meet') memo.synchronise()
        else if (step.kind === 'send') memo.exchange(memo.copies[step.person % people])
        else if (step.kind === 'wait') settle(memo, 1)
        else if (table && (mayShift || !['merge', 'header'].includes(step.kind)))
          ACTIONS[step.kind](editor, table, step, String.fromCharCode(68 + number))
        story.push(`${step.person % people} ${JSON.stringify(step)} ${memo.editors.map(draw).join('   ')}`)
      }
      settle(memo)
      const [first, ...others] = memo.editors
      story.push(memo.editors.map(draw).join('   '))
      for (const editor of memo.editors) {
        editor.state.doc.check()
        const table = resolveTable(editor, 0)
        expect(table?.map.problems ?? null, story.join('\n')).toBeNull()
        if (!table || mayShift) continue
        const names = namesOf(table)
        for (const cell of new Set(table.map.map)) {
          const { top, left } = table.map.findCell(cell)
          const typed = top ? table.node.nodeAt(cell)!.textContent.split(';').slice(0, -1) : []
          for (const name of typed) if (names.includes(name)) expect(names[left], story.join('\n')).toBe(name)
        }
      }
      for (const other of others) expect(other.getJSON(), story.join('\n')).toEqual(first.getJSON())
      for (const editor of memo.editors) editor.destroy()
      document.body.replaceChildren()
    },
  )
  fc.assert(histories, randomRuns(40))
})

test('undo of a new column leaves the rows beside a merged cell, of which a colleague has added one', () => {
  const memo = openSharedMemo(2, '<table><tr><td rowspan="2">a<td>b<tr><td>c<tr><td>d<td>e</table>')
  settle(memo)
  const [editor, colleague] = memo.editors
  asOneUndoStep(editor, () => insertColumnAt(editor, 0, 2))
  settle(memo)
  insertRowAt(colleague, 0, 1, { snapOutOfMergedSpan: false })
  // Before anybody has looked through the table.
  memo.synchronise()
  expect(memo.editors.map(draw)).toEqual(Array(2).fill('ab./a../ac./de.'))
  editor.commands.undo()
  settle(memo)
  expect(memo.editors.map(draw)).toEqual(Array(2).fill('ab/a./ac/de'))
})
