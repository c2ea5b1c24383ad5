import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeOwnClipboard } from '../../../common/testing/ownClipboard.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

takeOwnClipboard()

afterEach(() => document.body.replaceChildren())

const list = (...items: string[]) => `<ul>${items.map(item => `<li><p>${item}</p></li>`).join('')}</ul>`
const tasks = (...items: string[]) =>
  `<ul data-type="taskList">${items.map(item => `<li data-type="taskItem"><p>${item}</p></li>`).join('')}</ul>`
const done = (text: string) => `<li data-type="taskItem" data-checked="true"><p>${text}</p></li>`
const column = (content: string) =>
  `<div data-type="column">${content}</div><div data-type="columnTool"></div>`
const CUT = '{ControlOrMeta>}x{/ControlOrMeta}'

test.each<[where: string, place: (items: string) => string, makeList?: typeof list]>([
  ['above a line', items => `${items}<p>b</p>`],
  ['above tasks', items => `${items}${tasks('b')}`],
  ['below a heading', items => `<h1>a</h1>${items}<h1>b</h1>`, tasks],
  ['between cards', items => `<hr>${items}<hr>`],
  ['at the end', items => `<p>a</p>${items}`],
  ['below an item', items => `<ul><li><p>a</p>${items}</li><li><p>b</p></li></ul>`],
  ['in a quote', items => `<blockquote>${items}</blockquote><p>b</p>`],
  [
    'in a cell',
    items => `<table><tr><td colwidth="99">${items}</td><td colwidth="99"><p>b</p></td></tr></table>`,
  ],
  ['in a column', items => `<div data-type="columns">${column(items)}${column('<p>b</p>')}</div>`],
])('of a deleted list %s, an empty item stays for the next words', async (_where, place, makeList = list) => {
  for (const keys of ['{Backspace}', '{Delete}', CUT]) {
    const memo = takeCaret(openMemo(place(makeList('|one', 'two', 'three|'))))
    const before = withCaret(memo)
    await userEvent.keyboard(keys)
    expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(place(makeList('|'))))))
    memo.commands.undo()
    expect(withCaret(memo)).toBe(before)
  }
})

test('a list that is cut and pasted at once is as before, also while a colleague writes', async () => {
  const { editors, synchronise } = openSharedMemo(2, `<p>a</p>${list('|one', 'two|')}<p>b</p>`)
  const [memo, colleague] = editors
  takeCaret(memo)
  synchronise()
  colleague.commands.insertContentAt(1, 'far ')
  synchronise()
  await userEvent.keyboard(CUT)
  expect(withCaret(memo)).toBe(`<p>far a</p>${list('|')}<p>b</p>`)
  await userEvent.keyboard('{ControlOrMeta>}v{/ControlOrMeta}')
  expect(withCaret(memo)).toBe(`<p>far a</p>${list('one', 'two|')}<p>b</p>`)
})

test.each([
  ['a list and the lines below it', `${list('|one', 'two')}<h1>head</h1><p>low|</p><p>b</p>`],
  ['a quote and a line', '<blockquote><p>|one</p></blockquote><p>low|</p>'],
  ['a heading and a list', `<h1>|head</h1>${list('one', 'two|')}<p>b</p>`],
])('%s are as before when they are cut and pasted at once', async (_what, content) => {
  const memo = takeCaret(openMemo(content))
  const before = withCaret(memo).replaceAll('|', '')
  await userEvent.keyboard(CUT)
  expect(withCaret(memo)).toContain('<p>|</p>')
  await userEvent.keyboard('{ControlOrMeta>}v{/ControlOrMeta}')
  expect(withCaret(memo).replace('|', '')).toBe(before)
})

test.each([
  ['a line that is selected in part', '<h1>|one</h1><p>tw|o</p>', '<p>|o</p>'],
  ['a line above deleted items', `<p>|a</p>${list('one|', 'two')}`, `<p>|</p>${list('two')}`],
  ['the line before which the selection ends', `${list('|one', 'two')}<h1>|b</h1>`, '<h1>|b</h1>'],
  ['an empty line below the last item', `${list('one', '|two')}<p>|</p>`, `${list('one')}<p>|</p>`],
])('%s stays what it is', async (_what, content, after) => {
  const memo = takeCaret(openMemo(content))
  await userEvent.keyboard('{Backspace}')
  expect(withCaret(memo)).toBe(after)
})

test('what is written in the place of tasks that were done is still to do', async () => {
  const memo = takeCaret(
    openMemo(`<ul data-type="taskList">${done('|one')}${done('two|')}${done('three')}</ul>`),
  )
  const ticks = () => memo.state.doc.firstChild!.children.map(({ attrs }) => attrs.checked)
  for (const keys of ['{Backspace}', '{Enter}', 'x']) {
    await userEvent.keyboard(keys)
    expect(ticks()).toEqual([false, true])
    memo.commands.undo()
  }
  await userEvent.keyboard(CUT)
  await userEvent.keyboard('{ControlOrMeta>}v{/ControlOrMeta}')
  expect(ticks()).toEqual([true, true, true])
})

test('so is what is written in the place of the last task and the line below it', async () => {
  const memo = takeCaret(openMemo(`<ul data-type="taskList">${done('one')}${done('|two')}</ul><p>three|</p>`))
  await userEvent.keyboard('{Backspace}new')
  const { children } = memo.state.doc.firstChild!
  expect(children.map(({ textContent, attrs }) => [textContent, attrs.checked])).toEqual([
    ['one', true],
    ['new', false],
  ])
})
