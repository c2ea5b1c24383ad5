import { afterEach, expect, test } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { runAction } from '../actions.ts'

afterEach(() => document.body.replaceChildren())

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column">${content}</div><div data-type="columnTool"></div>`).join('')}</div>`
const code = (text: string) => `<pre><code>${text}</code></pre>`

test.each([
  [
    'code takes one line of a quote',
    'codeBlock',
    '<blockquote><p>one</p><p>two|</p><p>three</p></blockquote>',
    `<blockquote><p>one</p>${code('two|')}<p>three</p></blockquote>`,
  ],
  [
    'code takes an item out of its list, without the items below',
    'codeBlock',
    '<ul><li><p>one</p></li><li><p>two|</p><ul><li><p>three</p></li></ul></li><li><p>four</p></li></ul>',
    `<ul><li><p>one</p></li></ul>${code('two|')}<ul><li><p>three</p></li></ul><ul><li><p>four</p></li></ul>`,
  ],
  [
    'code joins the selected items',
    'codeBlock',
    '<ul><li><p>one</p></li><li><p>|two</p></li><li><p>three|</p></li><li><p>four</p></li></ul>',
    `<ul><li><p>one</p></li></ul>${code('two\nthree|')}<ul><li><p>four</p></li></ul>`,
  ],
  [
    'code has the source of a formula',
    'codeBlock',
    '<p>one</p><p>an area of <span data-type="katex" data-text="x^2"></span>|</p><p>two</p>',
    `<p>one</p>${code('an area of x^2|')}<p>two</p>`,
  ],
  [
    'a quote takes the lines of each column',
    'blockquote',
    `${columns('<p>o|ne</p>', '<p>tw|o</p><p>three</p>')}<p>four</p>`,
    `${columns('<blockquote><p>o|ne</p></blockquote>', '<blockquote><p>tw|o</p></blockquote><p>three</p>')}<p>four</p>`,
  ],
  [
    'a quote takes the lines above columns and in them',
    'blockquote',
    `<p>o|ne</p>${columns('<p>two</p>', '<p>thr|ee</p>')}<p>four</p>`,
    `<blockquote><p>o|ne</p></blockquote>${columns('<blockquote><p>two</p></blockquote>', '<blockquote><p>thr|ee</p></blockquote>')}<p>four</p>`,
  ],
  [
    'so does a list',
    'bulletList',
    `<p>o|ne</p>${columns('<p>two</p>', '<p>thr|ee</p>')}<p>four</p>`,
    `<ul><li><p>o|ne</p></li></ul>${columns('<ul><li><p>two</p></li></ul>', '<ul><li><p>thr|ee</p></li></ul>')}<p>four</p>`,
  ],
  [
    'selected quotes are taken back',
    'blockquote',
    '<blockquote><p>o|ne</p></blockquote><blockquote><h2>two</h2><p>thr|ee</p></blockquote><p>four</p>',
    '<p>o|ne</p><h2>two</h2><p>thr|ee</p><p>four</p>',
  ],
  [
    'a plain line stays in its quote',
    'text',
    '<blockquote><p>one|</p></blockquote>',
    '<blockquote><p>one|</p></blockquote>',
  ],
  [
    'all that is selected becomes plain lines, lists and the lists in them, too',
    'text',
    '<h2>o|ne</h2><ul><li><p>two</p><ol><li><p>three</p></li></ol></li></ul><blockquote><ul><li><p>fou|r</p></li></ul></blockquote>',
    '<p>o|ne</p><p>two</p><p>three</p><blockquote><p>fou|r</p></blockquote>',
  ],
  [
    'empty lines that are all of a memo become headings',
    'heading2',
    '<p>|</p><p>|</p>',
    '<h2>|</h2><h2>|</h2>',
  ],
] as const)('%s', (_what, action, before, after) => {
  const memo = takeCaret(openMemo(before))
  expect(runAction(memo, action)).toBe(true)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test('a quote around the whole memo is taken back', () => {
  const memo = openMemo('<p>one</p><p>two</p>')
  const before = memo.getHTML()
  for (const after of [expect.stringContaining('<blockquote'), before]) {
    memo.commands.selectAll()
    runAction(memo, 'blockquote')
    expect(memo.getHTML()).toEqual(after)
  }
})
