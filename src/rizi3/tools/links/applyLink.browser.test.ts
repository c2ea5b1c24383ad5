import { createElement } from 'react'
import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { applyLink } from './applyLink.ts'
import LinkCreateMenu from './LinkCreateMenu.tsx'

afterEach(() => document.body.replaceChildren())

const link = (text: string, address = 'https://example.com') => `<a href="${address}">${text}</a>`

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column"><p>${content}</p></div><div data-type="columnTool"></div>`).join('')}</div>`

test.each([
  [
    'links what is selected',
    '<p>a <b>|b</b>c| d</p>',
    'example.com',
    undefined,
    `<p>a ${link('<b>b</b>c')}| d</p>`,
  ],
  [
    'replaces the words and keeps their marks',
    '<p>a <b>|b|</b></p>',
    'example.com',
    'new',
    `<p>a ${link('<b>new</b>')}<b>|</b></p>`,
  ],
  [
    'shows the address where the words were emptied',
    '<p>a |b|</p>',
    'example.com',
    ' ',
    `<p>a ${link('example.com')}|</p>`,
  ],
  [
    'changes the address of a link',
    `<p>${link('|a|', 'https://old.com/')}</p>`,
    'example.com',
    undefined,
    `<p>${link('a')}|</p>`,
  ],
  [
    'leaves a Chinese address readable',
    '<p>|a|</p>',
    'a.example/日本?q=中文',
    undefined,
    `<p>${link('a', 'https://a.example/日本?q=中文')}|</p>`,
  ],
  [
    'links the text of several columns, and leaves them apart',
    columns('a|a', 'b|b'),
    'example.com',
    undefined,
    columns(`a${link('a')}|`, `${link('b')}b`),
  ],
  [
    'changes only the words of the first column',
    columns('a|a', 'b|b'),
    'example.com',
    'new',
    columns(`a${link('new')}|`, 'bb'),
  ],
  [
    'writes the address where nothing is selected',
    '<p>a |</p>',
    'example.com',
    '',
    `<p>a ${link('example.com')}|</p>`,
  ],
])('%s', (_what, before, address, text, after) => {
  const memo = takeCaret(openMemo(before))
  expect(applyLink(memo, address, text)).toBe(true)
  expect(withCaret(memo)).toBe(
    openMemo(after)
      .getHTML()
      .replace(/ data-id="[^"]*"/g, ''),
  )
})

test('an address that could run something is no address', () => {
  const memo = takeCaret(openMemo('<p>|a|</p>'))
  expect(applyLink(memo, 'javascript:alert(1)')).toBe(false)
  expect(memo.getHTML()).not.toContain('<a')
})

test('what a colleague typed in the selected words meanwhile is linked, too', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one two</p>')
  const [mine, theirs] = editors
  mine.commands.setTextSelection({ from: 1, to: 8 })
  theirs.commands.insertContentAt(4, ' and')
  synchronise()
  applyLink(mine, 'example.com')
  expect(mine.view.dom.querySelector('a')!.textContent).toBe('one and two')
})

test.each([
  ['the line of the caret', 1, { from: 0, to: 9 }],
  ['the selected words', 4, { from: 1, to: 4 }],
])('an open form links nothing else when a colleague deletes %s', async (_what, end, deleted) => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one and</p><p>next</p>')
  const [mine, theirs] = editors
  mine.commands.setTextSelection({ from: 1, to: end })
  const form = await render(createElement(LinkCreateMenu, { editor: mine }))
  theirs.commands.deleteRange(deleted)
  synchronise()
  await form.getByRole('textbox', { name: 'Link' }).fill('example.com')
  await form.getByRole('button', { name: 'Done' }).click()
  expect(mine.getText()).toBe(theirs.getText())
  expect(mine.view.dom.querySelector('a')).toBeNull()
})

test('an open form links the selected words although a colleague makes their line a heading', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p data-id="a">one and</p><p data-id="b">next</p>')
  const [mine, theirs] = editors
  mine.commands.setTextSelection({ from: 1, to: 4 })
  const form = await render(createElement(LinkCreateMenu, { editor: mine }))
  theirs.commands.toggleHeading({ level: 1 })
  synchronise()
  await form.getByRole('textbox', { name: 'Link' }).fill('example.com')
  await form.getByRole('button', { name: 'Done' }).click()
  expect(mine.view.dom.querySelector('h1 a')!.textContent).toBe('one')
})

test('an open form changes the words, and keeps the address and the words that a colleague has changed', async () => {
  const { editors, synchronise } = openSharedMemo(2, `<p>${link('one two', 'https://old.com/')}</p>`)
  const [mine, theirs] = editors
  for (const { commands } of editors) commands.setTextSelection({ from: 1, to: 8 })
  const form = await render(createElement(LinkCreateMenu, { editor: mine }))
  applyLink(theirs, 'example.com')
  theirs.commands.insertContentAt(5, 'last ')
  synchronise()
  await form.getByRole('textbox', { name: 'Text' }).fill('first two')
  await form.getByRole('button', { name: 'Done' }).click()
  const changed = mine.view.dom.querySelector('a')!
  expect([changed.textContent, changed.href]).toEqual(['first last two', 'https://example.com/'])
})
