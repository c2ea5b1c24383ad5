import { createElement } from 'react'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import SlashCommandDropdown from './SlashCommandDropdown.tsx'
import { slashMenu } from './slashCommand.ts'

afterEach(() => {
  document.body.replaceChildren()
  slashMenu.useStore.setState({ editor: null, items: [] })
})

const shown = () => slashMenu.useStore.getState().items.map(({ key }) => key)

test.each([
  ['at the start of a paragraph', '<p>|</p>', '/h2', ['heading2']],
  ['in a quote', '<blockquote><p>|</p></blockquote>', '/引号', ['blockquote']],
  ['but not behind other text', '<p>a|</p>', '/h2', []],
  ['nor in a heading', '<h1>|</h1>', '/h2', []],
  ['nor in a list', '<ul><li><p>|</p></li></ul>', '/h2', []],
  ['and not behind a blank', '<p>|</p>', '/usr bin', []],
])('a typed slash opens the menu %s', async (_where, content, typed, items) => {
  takeCaret(openMemo(content))
  await userEvent.keyboard(typed)
  expect(shown()).toEqual(items)
})

test.each([
  [
    'Enter puts the chosen block in place of the slash text',
    '/quote{Enter}a',
    '<blockquote><p>a|</p></blockquote>',
  ],
  ['the arrows go around the ends', '/h{ArrowUp}{ArrowDown}{ArrowDown}{Enter}a', '<h1>a|</h1>'],
  ['Escape removes the slash text', '/h2{Escape}a', '<p>a|</p>'],
  ['Enter without a match begins a new line', '/zzz{Enter}a', '<p>/zzz</p><p>a|</p>'],
])('%s', async (_what, keys, expected) => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard(keys)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(expected))))
  expect(shown()).toEqual([])
})

test('a table has no header row, and none can be put into its cells', async () => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard('/table{Enter}')
  expect(memo.view.dom.querySelectorAll('td')).toHaveLength(9)
  await userEvent.keyboard('/table')
  expect(shown()).toEqual([])
})

test('what a colleague types beside a resting caret opens no menu, and leaves an open one as it is', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>/usr</p><p></p>')
  const [mine, theirs] = editors
  mine.view.focus()
  mine.commands.setTextSelection(5)
  theirs.commands.insertContentAt(5, 'x')
  synchronise()
  expect(shown()).toEqual([])

  mine.commands.setTextSelection(mine.state.doc.content.size)
  await userEvent.keyboard('/h2')
  theirs.commands.insertContentAt(1, 'more ')
  synchronise()
  expect(shown()).toEqual(['heading2'])
  await userEvent.keyboard('{Enter}')
  expect(mine.getHTML().replace(/ data-id="[^"]*"/g, '')).toBe('<p>more /usrx</p><h2></h2>')
})

test('undo takes away what the menu inserted, and then the sentence before, without a press for the slash text', async () => {
  const { editors, copies } = openSharedMemo(1, '<p data-id="a"></p><p data-id="b"></p>')
  const [memo] = editors
  const pause = () => {
    undoManagerOf(copies[0]).lastChange = 0
  }
  memo.view.focus()
  memo.commands.setTextSelection(1)
  await userEvent.keyboard('one')
  pause()
  memo.commands.setTextSelection(memo.state.doc.content.size)
  await userEvent.keyboard('/h')
  pause()
  await userEvent.keyboard('2{Enter}')
  const lines = () => memo.state.doc.toString()
  expect(lines()).toBe('doc(paragraph("one"), heading)')
  memo.commands.undo()
  expect(lines()).toBe('doc(paragraph("one"), paragraph)')
  memo.commands.undo()
  expect(lines()).toBe('doc(paragraph, paragraph)')
})

test('undo takes away a new line also after a command in it was undone and another one chosen', async () => {
  const memo = takeCaret(openSharedMemo(1, '<p>one|</p>').editors[0])
  await userEvent.keyboard('{Enter}/h2{Enter}')
  memo.commands.undo()
  await userEvent.keyboard('/h3{Enter}')
  expect(withCaret(memo)).toBe('<p>one</p><h3>|</h3>')
  memo.commands.undo()
  memo.commands.undo()
  expect(withCaret(memo)).toBe('<p>one|</p>')
})

test.each([
  ['Escape in a line that began with a slash before', 5, 'x{Escape}', 'doc(paragraph)'],
  ['a command over such a line', 1, '/h2{Enter}', 'doc(heading)'],
])('undo brings back what %s took away', async (_what, from, keys, expected) => {
  const [memo] = openSharedMemo(1, '<p data-id="a">/usr</p>').editors
  memo.chain().focus().setTextSelection({ from, to: 5 }).run()
  await userEvent.keyboard(keys)
  expect(memo.state.doc.toString()).toBe(expected)
  while (memo.can().undo()) memo.commands.undo()
  expect(memo.state.doc.toString()).toBe('doc(paragraph("/usr"))')
})

test('the list shows in the page, and the text names the active entry', async () => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard('/h')
  await render(createElement(SlashCommandDropdown, { editor: memo }))
  const active = () => document.getElementById(memo.view.dom.getAttribute('aria-activedescendant') ?? '')
  await expect.poll(() => active()?.role).toBe('option')
})
