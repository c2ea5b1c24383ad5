import { afterEach, expect, test } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { runAction } from '../actions.ts'

afterEach(() => document.body.replaceChildren())

const task = (checked: boolean, text: string) =>
  `<ul data-type="taskList"><li data-type="taskItem" data-checked="${checked}"><p>${text}</p></li></ul>`

test.each([
  [
    'the selected item alone changes its kind',
    'orderedList',
    '<ul><li><p>one</p></li><li><p>t|wo</p></li><li><p>three</p></li></ul>',
    '<ul><li><p>one</p></li></ul><ol><li><p>t|wo</p></li></ol><ul><li><p>three</p></li></ul>',
  ],
  [
    'an inner item leaves the outer one as it is',
    'taskList',
    '<ul><li><p>one</p><ul><li><p>|two</p></li></ul></li></ul>',
    `<ul><li><p>one</p>${task(false, '|two')}</li></ul>`,
  ],
  ['a task becomes a plain item', 'bulletList', task(true, 'one|'), '<ul><li><p>one|</p></li></ul>'],
  [
    'items of several lists come together',
    'bulletList',
    '<ol><li><p>|one</p></li></ol><p>x</p><ol><li><p>two|</p></li></ol>',
    '<ul><li><p>|one</p></li><li><p>x</p></li><li><p>two|</p></li></ul>',
  ],
  ['the same kind again takes it out', 'bulletList', '<ul><li><p>|one</p></li></ul>', '<p>|one</p>'],
] as const)('%s', (_what, list, before, after) => {
  const memo = takeCaret(openMemo(before))
  expect(runAction(memo, list)).toBe(true)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test('a heading that becomes an item keeps its id, by which the caret of a colleague finds it', () => {
  const memo = openMemo('<h1 data-id="A">one</h1>')
  runAction(memo, 'bulletList')
  expect(memo.view.dom.querySelector('li p')!.getAttribute('data-id')).toBe('A')
})
