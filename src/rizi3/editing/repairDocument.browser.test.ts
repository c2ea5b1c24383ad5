/*
 * Two editors change the same table before they hear of each other, and fake timers then show when
 * the uneven rows are filled up, and by whom. The table is judged by its cells per row.
 */
import type { Editor } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { openSharedMemo } from '../app/testMemo.ts'
import { useEditorStore } from '../shell/editorStore.ts'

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

test('what two changes broke together is mended once, by one person, and undo does not bring it back', () => {
  vi.useFakeTimers()
  const table = '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>'
  const { editors, copies, synchronise } = openSharedMemo(2, table)
  const [first, second] = copies[0].clientID < copies[1].clientID ? editors : editors.toReversed()
  const secondCopy = copies[editors.indexOf(second)]
  const awareness = { getStates: () => new Map(copies.map(copy => [copy.clientID, {}])) }
  useEditorStore.setState({ provider: { document: secondCopy, awareness } as never })
  vi.advanceTimersByTime(5000)
  synchronise()

  first.chain().setTextSelection(4).addRowAfter().run()
  second.chain().setTextSelection(4).addColumnAfter().run()
  synchronise()
  // The new row was made with two cells, while the new column reached only the two old rows.
  expect(cellsPerRow(first)).toEqual([3, 2, 3])

  vi.advanceTimersByTime(1000)
  expect(cellsPerRow(first)).toEqual([3, 3, 3])
  // The editor with the lower client id has mended its copy; the other waits and receives the cell
  // by synchronising.
  expect(cellsPerRow(second)).toEqual([3, 2, 3])
  synchronise()
  vi.advanceTimersByTime(5000)
  synchronise()
  for (const memo of editors) expect(cellsPerRow(memo)).toEqual([3, 3, 3])

  // Takes away the added row together with its repair, while the other person's column stays.
  first.commands.undo()
  synchronise()
  vi.advanceTimersByTime(5000)
  synchronise()
  for (const memo of editors) expect(cellsPerRow(memo)).toEqual([3, 3])
})
