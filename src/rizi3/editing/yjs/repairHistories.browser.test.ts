import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import fc from 'fast-check'
import { afterEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const START =
  '<p>one</p><h2>two</h2><ul><li><p>three</p></li><li><p>four</p></li></ul><table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table><p>five</p>'

/** What a person may do at a place. */
const ACTIONS: Record<string, (memo: Editor, at: number) => unknown> = {
  type: memo => memo.commands.insertContent('x'),
  split: memo => memo.commands.enter(),
  join: memo => memo.commands.joinBackward(),
  addRow: memo => memo.commands.addRowAfter(),
  addColumn: memo => memo.commands.addColumnAfter(),
  deleteRow: memo => memo.commands.deleteRow(),
  undo: memo => memo.commands.undo(),
  redo: memo => memo.commands.redo(),
  copyBlock({ state, view }, at) {
    const { node } = state.doc.childAfter(at)
    if (node) view.dispatch(state.tr.insert(0, node))
  },
  moveBlock({ state, view }, at) {
    const { node, offset } = state.doc.childAfter(at)
    if (!node || state.doc.childCount === 1) return
    const moved = state.tr.delete(offset, offset + node.nodeSize)
    view.dispatch(moved.insert(moved.doc.content.size, node))
  },
}

const step = fc.record({
  person: fc.nat(2),
  action: fc.constantFrom(...Object.keys(ACTIONS), 'meet', 'wait'),
  place: fc.noBias(fc.nat(999)),
})

test('whatever three people do at once, the memo comes to rest in order, the same for all', () => {
  vi.useFakeTimers()
  fc.assert(
    fc.property(fc.array(step, { maxLength: 30, size: 'max' }), steps => {
      const { editors, copies, synchronise } = openSharedMemo(3, START)
      for (const { person, action, place } of steps) {
        if (action === 'meet') synchronise()
        if (action === 'wait') vi.advanceTimersByTime(1500)
        if (!ACTIONS[action]) continue
        const { state, view } = editors[person]
        const at = place % (state.doc.content.size + 1)
        view.dispatch(state.tr.setSelection(Selection.near(state.doc.resolve(at))))
        ACTIONS[action](editors[person], at)
      }
      for (let round = 0; round < 4; round++) {
        synchronise()
        vi.advanceTimersByTime(4000)
      }
      const [first, ...others] = editors.map(memo => memo.getJSON())
      synchronise()
      vi.advanceTimersByTime(10_000)
      synchronise()
      for (const other of [...others, ...editors.map(memo => memo.getJSON())]) expect(other).toEqual(first)
      expectOrder(editors[0])
      for (const memo of editors) memo.destroy()
      for (const copy of copies) copy.destroy()
    }),
    randomRuns(25),
  )
})

function expectOrder({ state }: Editor) {
  const ids: unknown[] = []
  state.doc.descendants(node => {
    if ('id' in node.attrs) ids.push(node.attrs.id)
    if (node.type.name === 'table') {
      const widths = node.children.map(row => row.childCount)
      expect(new Set(widths).size).toBe(1)
    }
  })
  expect(ids).not.toContain(null)
  expect(new Set(ids).size).toBe(ids.length)
}
