import type { Editor } from '@tiptap/core'
import { mergeCells } from '@tiptap/pm/tables'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openTable } from '../../testing/testTable.ts'
import { deleteLines } from './deleteLines.ts'
import { insertColumnAt, insertRowAt } from './insertLine.ts'
import { moveLinesTo, moveLineTo } from './moveLines.ts'
import { type LineOrientation, lineCount, resolveTable } from './resolveTable.ts'
import { cellSelectionFromCoords } from './selectCells.ts'
import { unmergeCellsInLine } from './unmergeCellsInLine.ts'

const orientation = fc.constantFrom<LineOrientation>('row', 'column')
const place = fc.nat(7)
const step = fc.oneof(
  fc.record({ kind: fc.constant('insert' as const), orientation, at: place, snap: fc.boolean() }),
  fc.record({ kind: fc.constant('delete' as const), orientation, lines: fc.array(place, { maxLength: 2 }) }),
  fc.record({
    kind: fc.constant('merge' as const),
    from: fc.tuple(place, place),
    to: fc.tuple(place, place),
  }),
  fc.record({ kind: fc.constant('split' as const), orientation, at: place }),
  fc.record({ kind: fc.constant('move' as const), orientation, at: place, to: place }),
  fc.record({ kind: fc.constant('moveMany' as const), orientation, lines: fc.array(place), to: place }),
)
type Step = typeof step extends fc.Arbitrary<infer T> ? T : never

function take(editor: Editor, step: Step) {
  if (step.kind === 'insert') {
    const insert = step.orientation === 'row' ? insertRowAt : insertColumnAt
    insert(editor, 0, step.at, { snapOutOfMergedSpan: step.snap })
  } else if (step.kind === 'delete') deleteLines(editor, 0, step.orientation, step.lines)
  else if (step.kind === 'merge') {
    const [from, to] = [step.from, step.to].map(([row, column]) => ({ row, column }))
    mergeCells(cellSelectionFromCoords(editor, 0, [from, to])!, editor.view.dispatch)
  } else if (step.kind === 'split') unmergeCellsInLine(editor, 0, step.orientation, step.at)
  else if (step.kind === 'move') moveLineTo(editor, 0, step.orientation, step.at, step.to)
  else moveLinesTo(editor, 0, step.orientation, step.lines, step.lines[0], step.to)
}

const lettersOf = (editor: Editor) => [...editor.state.doc.textContent].sort()

/** The letters of the cells that lie wholly in deleted lines. */
function lettersIn(editor: Editor, step: Step): string[] {
  const table = resolveTable(editor, 0)
  if (step.kind !== 'delete' || !table) return []
  const { lines } = step
  if (lines.some(line => line >= lineCount(table, step.orientation))) return []
  const deleted = [...new Set(table.map.map)].filter(cell => {
    const { top, bottom, left, right } = table.map.findCell(cell)
    const [first, end] = step.orientation === 'row' ? [top, bottom] : [left, right]
    return Array.from({ length: end - first }, (_, at) => first + at).every(line => lines.includes(line))
  })
  return deleted.flatMap(cell => [...table.node.nodeAt(cell)!.textContent])
}

test('whatever is done to a table, it stays rectangular and keeps every text that was not deleted', () => {
  const histories = fc.property(
    fc.constantFrom('ABCD/efgh/ijkl/mnop', 'Abcd/Ebgh/Iikl/Mnoo', 'abc'),
    fc.array(step, { size: 'max', maxLength: 25 }),
    (drawing, steps) => {
      const editor = openTable(drawing)
      for (const step of steps) {
        if (!resolveTable(editor, 0)) return
        const deleted = lettersIn(editor, step)
        const expected = lettersOf(editor)
        for (const letter of deleted) expected.splice(expected.indexOf(letter), 1)
        const before = drawTable(editor.state.doc)
        take(editor, step)
        const story = `${before} → ${JSON.stringify(step)} → ${drawTable(editor.state.doc)}`
        expect(resolveTable(editor, 0)?.map.problems ?? null, story).toBeNull()
        expect(lettersOf(editor), story).toEqual(expected)
      }
    },
  )
  fc.assert(histories, randomRuns(200))
})
