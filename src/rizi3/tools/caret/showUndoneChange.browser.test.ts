import { afterEach, expect, test } from 'vitest'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { showUndoneChange } from './showUndoneChange.ts'

afterEach(() => document.body.replaceChildren())

const LINES = '<p>x</p>'.repeat(100)
const TASK = '<ul data-type="taskList"><li data-type="taskItem"><p>task</p></li></ul>'

function open(content: string) {
  const { editors, copies } = openSharedMemo(1, content)
  const [memo] = editors
  showUndoneChange({ editor: memo, yDoc: copies[0] })
  return memo
}

const isInSight = (element: Element | undefined) => {
  const { top, bottom } = element!.getBoundingClientRect()
  return top >= 0 && bottom <= innerHeight
}

test.each([true, false])(
  'undo and redo lead to what they change, and leave the focus (%s) where it is',
  hasFocus => {
    const memo = open(`<p>first</p>${LINES}`)
    if (hasFocus) memo.view.focus()
    asOneUndoStep(memo, () => memo.commands.insertContentAt(6, ' words'))
    for (const travel of ['undo', 'redo'] as const) {
      scrollTo(0, document.body.scrollHeight)
      expect(isInSight(memo.view.dom.children[0])).toBe(false)
      memo.commands[travel]()
      expect(isInSight(memo.view.dom.children[0])).toBe(true)
      expect(memo.view.hasFocus()).toBe(hasFocus)
    }
  },
)

test('the memo stays where it is when undo changes something in sight, also with the caret elsewhere', () => {
  const memo = open(`<p>first</p>${LINES}${TASK}${LINES}`)
  memo.commands.focus('start')
  const task = () => memo.view.dom.querySelector('li')!
  const position = memo.view.posAtDOM(task(), 0) - 1
  const isDone = () => memo.state.doc.nodeAt(position)!.attrs.checked
  asOneUndoStep(memo, () => memo.view.dispatch(memo.state.tr.setNodeAttribute(position, 'checked', true)))
  task().scrollIntoView({ block: 'center' })
  const { scrollY } = window
  expect([isDone(), isInSight(task())]).toEqual([true, true])
  memo.commands.undo()
  expect([isDone(), window.scrollY]).toEqual([false, scrollY])
})
