import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { LINE_END, typed } from '../../../common/testing/caretKeys.ts'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { type ActionName, runAction } from '../actions.ts'

afterEach(() => document.body.replaceChildren())

test('one undo takes back a word of an input method, however long it took', async () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [memo] = editors
  const history = undoManagerOf(copies[0])
  history.captureTimeout = 500
  memo.commands.setTextSelection(4)
  memo.view.focus()
  for (const text of ['に', 'にほ', 'にほん']) {
    await cdp().send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
    await expect.poll(() => memo.getText()).toBe(`one${text}`)
    // The history has a clock that no test can set: this is how it looks three seconds later.
    history.lastChange -= 3000
  }
  await cdp().send('Input.insertText', { text: '日本' })
  await expect.poll(() => memo.getText()).toBe('one日本')
  memo.commands.undo()
  expect(memo.getText()).toBe('one')
})

test('one undo takes back a paste, and not the words typed just before or after', async () => {
  const [memo] = openSharedMemo(1, '<p></p>').editors
  memo.view.focus()
  await userEvent.keyboard('one ')
  memo.view.pasteText('two')
  await userEvent.keyboard(' three')
  expect(memo.getText()).toBe('one two three')
  memo.commands.undo()
  expect(memo.getText()).toBe('one two')
  memo.commands.undo()
  expect(memo.getText()).toBe('one ')
})

function openWithHistory(content: string) {
  const { editors, copies } = openSharedMemo(1, content)
  return { memo: editors[0], history: undoManagerOf(copies[0]) }
}

test('one undo takes back about a sentence of what is typed without a pause', () => {
  const { memo } = openWithHistory('<p></p>')
  for (const letter of 'We meet at nine. '.repeat(20))
    memo.view.dispatch(memo.state.tr.insertText(letter).scrollIntoView())
  memo.commands.undo()
  expect(memo.getText()).toMatch(/^We meet.{200,320}\W$/)
})

test.each([
  ['new lines', '<p>a|</p><p>b</p>', '{Enter}{Enter}'],
  ['a line above', '<p>one</p><p>|two</p>', '{Enter}'],
  [
    'an item that left its list and joined another',
    '<ul><li><p>a</p></li><li><p>|b</p></li></ul>',
    '{Backspace}{Backspace}',
  ],
])('one undo takes back %s, and the caret with it', async (_what, content, keys) => {
  const { memo, history } = openWithHistory(content)
  const before = withCaret(takeCaret(memo))
  history.stopCapturing()
  await userEvent.keyboard(keys)
  expect(withCaret(memo)).not.toBe(before)
  memo.commands.undo()
  expect(withCaret(memo)).toBe(before)
})

test.each([
  ['joined lines', '<p>one|</p><p>two</p>', '{Delete}'],
  ['a mention that was replaced', '<p>ask |<span data-type="mention" data-id="a"></span>| now</p>', 'Anna'],
])('undo brings back %s, also when one has written on behind the place', async (_what, content, keys) => {
  const { memo, history } = openWithHistory(content)
  const before = withCaret(takeCaret(memo))
  for (const written of [keys, `${typed(LINE_END)}x`]) {
    history.stopCapturing()
    await userEvent.keyboard(written)
  }
  memo.commands.undo()
  memo.commands.undo()
  expect(withCaret(memo)).toBe(before)
})

test.each<[what: string, edits: ([from: number, to: number, text?: string] | 'undo')[]]>([
  ['in a word in which one has written since', [[3, 4], [0, 14], 'undo', [2, 2, 'x'], 'undo', 'undo']],
  ['in words that came back twice', [[3, 4], [0, 14], 'undo', [1, 13], 'undo', 'undo']],
])('undo puts a blank back where it stood: %s', (_what, edits) => {
  const { memo, history } = openWithHistory('<p>We meet early</p><p>now</p>')
  for (const edit of edits) {
    history.stopCapturing()
    if (edit === 'undo') memo.commands.undo()
    else memo.view.dispatch(memo.state.tr.insertText(edit[2] ?? '', edit[0], edit[1]))
  }
  expect(memo.getText({ blockSeparator: '/' })).toBe('We meet early/now')
})

const ACTIONS: ActionName[] = ['text', 'taskList', 'blockquote', 'codeBlock', 'divider']

test('undo and redo bring the caret to what they change', () => {
  const { memo, history } = openWithHistory('<p>one</p><p>two</p><p>three</p>')
  const steps = [0, 2, 1].map(line => {
    history.stopCapturing()
    goToLine(memo, line)
    const before = withCaret(memo)
    for (const letter of 'xx') act(memo, letter)
    return { before, after: withCaret(memo) }
  })
  goToLine(memo, 0)
  for (let round = 0; round < 2; round++) {
    for (const { before } of steps.toReversed()) {
      memo.commands.undo()
      expect(withCaret(memo)).toBe(before)
    }
    for (const { after } of steps) {
      memo.commands.redo()
      expect(withCaret(memo)).toBe(after)
    }
  }
})

const deed = fc.record({
  what: fc.constantFrom('x', 'x', 'Backspace', 'Backspace', 'Delete', 'Enter', 'Enter', 'Tab', ...ACTIONS),
  /** The line to whose start the caret goes before, if it doesn't stay. */
  line: fc.option(fc.nat(5), { freq: 1 }),
  isNewStep: fc.boolean(),
})

function act(memo: Editor, what: string) {
  const { state, view } = memo
  const action = ACTIONS.find(name => name === what)
  if (action) runAction(memo, action)
  else if (what === 'x') view.dispatch(state.tr.insertText(what))
  else view.someProp('handleKeyDown', press => press(view, new KeyboardEvent('keydown', { key: what })))
}

function goToLine({ state, view }: Editor, line: number) {
  const starts: number[] = []
  state.doc.descendants((node, position) => void (node.isTextblock && starts.push(position + 1)))
  view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, starts[line % starts.length])))
}

test('undo and redo lead through the same states, whatever belongs to a step', () => {
  const ways = fc.property(fc.array(deed, { maxLength: 8 }), deeds => {
    const content = '<p>one</p><ul><li><p>two</p><ul><li><p>three</p></li></ul></li><li><p>four</p></li></ul>'
    const { memo, history } = openWithHistory(content)
    const start = memo.getHTML()
    for (const { what, line, isNewStep } of deeds) {
      if (isNewStep) history.stopCapturing()
      if (line !== null) goToLine(memo, line)
      act(memo, what)
    }
    const states = [memo.getHTML()]
    while (memo.commands.undo()) states.unshift(memo.getHTML())
    expect(states[0]).toBe(start)
    for (const state of states) {
      expect(memo.getHTML()).toBe(state)
      memo.commands.redo()
    }
    memo.destroy()
  })
  fc.assert(ways, randomRuns(60))
})
