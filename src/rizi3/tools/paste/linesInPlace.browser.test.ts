import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { copySelectionTo } from '../../editing/content/copyAsJson.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { pasteInto } from './testing/pasteInto.ts'

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => document.body.replaceChildren())

/** What is in the clipboard when the selected part of a memo is copied. */
function copied(content: string): Record<string, string> {
  const clipboardData = new DataTransfer()
  copySelectionTo(clipboardData, takeCaret(openMemo(content)).view)
  return { 'text/json': clipboardData.getData('text/json') }
}

const list = (...items: string[]) => `<ul>${items.map(item => `<li><p>${item}</p></li>`).join('')}</ul>`
const numbered = (...items: string[]) => list(...items).replaceAll('ul>', 'ol>')
const quote = (...lines: string[]) =>
  `<blockquote>${lines.map(line => `<p>${line}</p>`).join('')}</blockquote>`
const task = (text: string, isDone: boolean) =>
  `<li data-type="taskItem" data-checked="${isDone}"><p>${text}</p></li>`
const tasks = (...items: string[]) => `<ul data-type="taskList">${items.join('')}</ul>`

test.each<[what: string, clipboard: () => Record<string, string>, place: string, after: string]>([
  ['plain lines', () => ({ 'text/plain': 'one\ntwo' }), list('a|b', 'c'), list('aone', 'two|b', 'c')],
  ['paragraphs', () => ({ 'text/html': '<p>one</p><p>two</p>' }), list('|'), list('one', 'two|')],
  ['tasks', () => copied(tasks(task('|one', true), task('two|', true))), list('|'), list('one', 'two|')],
  ['lines of a memo', () => copied('<p>o|ne</p><p>two|</p>'), list('a|'), list('ane', 'two|')],
])('%s become items in a list', (_what, clipboard, place, after) => {
  const memo = takeCaret(openMemo(place))
  pasteInto(memo, clipboard())
  expect(withCaret(memo)).toBe(after)
})

test('lines of a quote go on with another one', () => {
  const memo = takeCaret(openMemo(quote('a', '|')))
  pasteInto(memo, copied(quote('|one', 'two|')))
  expect(withCaret(memo)).toBe(quote('a', 'one', 'two|'))
})

test.each([
  ['a line before a heading', '<p>|one</p><p>|two</p>', '<h1>|b</h1>', '<p>one</p><h1>|b</h1>'],
  ['an item before a line', list('|one', '|two'), '<p>a</p><p>|b</p>', `<p>a</p>${list('one')}<p>|b</p>`],
  ['an item before a numbered one', list('|one', '|two'), numbered('|b'), numbered('one', '|b')],
  ['a line before an item', '<p>|one</p><p>|two</p>', list('a', '|b'), list('a', 'one', '|b')],
  [
    'a line of a cell before another',
    '<table><tr><td><p>|one</p><p>|two</p></td></tr></table>',
    '<h1>|b</h1>',
    '<p>one</p><h1>|b</h1>',
  ],
])('%s, copied with its line break, leaves that as it is', (_what, content, place, after) => {
  const memo = takeCaret(openMemo(place))
  pasteInto(memo, copied(content))
  expect(withCaret(memo)).toBe(after)
})

test('a task that is pasted before another one leaves that its tick', () => {
  const memo = takeCaret(openMemo(tasks(task('|done', true))))
  pasteInto(memo, copied(tasks(task('|open', false), task('|', false))))
  const { children } = memo.state.doc.firstChild!
  expect(children.map(({ textContent, attrs }) => [textContent, attrs.checked])).toEqual([
    ['open', false],
    ['done', true],
  ])
})
