import type { Editor } from '@tiptap/core'
import { mergeCells } from '@tiptap/pm/tables'
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { drawTable } from '../../testing/testTable.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import { insertColumnAt, insertRowAt } from '../operations/insertLine.ts'
import { moveLineTo } from '../operations/moveLines.ts'
import { type LineOrientation, lineCount, resolveTable } from '../operations/resolveTable.ts'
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

function settle({ synchronise }: ReturnType<typeof openSharedMemo>) {
  for (let round = 0; round < 4; round++) {
    synchronise()
    vi.advanceTimersByTime(5000)
  }
  synchronise()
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

const place = fc.nat(4)
const orientation = fc.constantFrom<LineOrientation>('row', 'column')
const step = fc.record({
  person: fc.nat(1),
  kind: fc.constantFrom('insert', 'insert', 'delete', 'move', 'merge', 'split', 'type', 'undo', 'meet'),
  orientation,
  at: place,
  to: place,
})

test('tables stay rectangular and the same for everybody while two users change them at once', () => {
  const histories = fc.property(fc.array(step, { size: 'max', maxLength: 14 }), steps => {
    const memo = openTables(2)
    for (const { person, kind, orientation, at, to } of steps) {
      const editor = memo.editors[person]
      const table = resolveTable(editor, 0)
      if (kind === 'meet') memo.synchronise()
      if (!table) continue
      if (kind === 'insert') (orientation === 'row' ? insertRowAt : insertColumnAt)(editor, 0, at)
      if (kind === 'delete' && lineCount(table, orientation) > 1) deleteLines(editor, 0, orientation, [at])
      if (kind === 'move') moveLineTo(editor, 0, orientation, at, to)
      if (kind === 'split') unmergeCellsInLine(editor, 0, orientation, at)
      if (kind === 'undo') editor.commands.undo()
      const cells = [
        { row: at, column: to },
        { row: at + 1, column: to },
      ]
      const selected = cellSelectionFromCoords(editor, 0, cells)
      if (kind === 'merge' && selected) mergeCells(selected, editor.view.dispatch)
      if (kind === 'type')
        editor.view.dispatch(editor.state.tr.insertText('x', table.start + table.map.map[0] + 2))
    }
    settle(memo)
    const [first, second] = memo.editors
    for (const editor of memo.editors) {
      editor.state.doc.check()
      expect(resolveTable(editor, 0)?.map.problems ?? null, draw(editor)).toBeNull()
    }
    expect(second.getJSON()).toEqual(first.getJSON())
    for (const editor of memo.editors) editor.destroy()
    document.body.replaceChildren()
  })
  fc.assert(histories, randomRuns(60))
})
