import type { Editor } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { openSharedMemo } from '../testing/testMemo.ts'

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

function cellsPerRow({ state }: Editor): number[] {
  const counts: number[] = []
  state.doc.descendants(node => {
    if (node.type.name === 'tableRow') counts.push(node.childCount)
  })
  return counts
}

test('a row and a column that were added at once meet in one new cell, whoever sees it first', () => {
  vi.useFakeTimers()
  const table = '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>'
  const { editors, synchronise } = openSharedMemo(3, table)
  const [first, second] = editors
  first.chain().setTextSelection(4).addRowAfter().run()
  second.chain().setTextSelection(4).addColumnAfter().run()
  synchronise()
  for (let meeting = 0; meeting < 3; meeting++) {
    for (const memo of editors) expect(cellsPerRow(memo)).toEqual([3, 3, 3])
    vi.advanceTimersByTime(5000)
    synchronise()
  }
  expect(new Set(editors.map(memo => JSON.stringify(memo.getJSON()))).size).toBe(1)

  first.commands.undo()
  synchronise()
  vi.advanceTimersByTime(5000)
  synchronise()
  for (const memo of editors) expect(cellsPerRow(memo)).toEqual([3, 3])
})
