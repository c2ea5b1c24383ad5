import type { Editor } from '@tiptap/core'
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
const code = (text: string) => `<pre><code class="language-plaintext">${text}</code></pre>`
const cell = (...lines: string[]) =>
  `<table><tr><td>${lines.map(line => `<p>${line}</p>`).join('')}</td></tr></table>`
const column = (...lines: string[]) =>
  `<div data-type="columns"><div data-type="column">${lines.map(line => `<p>${line}</p>`).join('')}</div></div>`
/** The items "one" and "two", of which the second is a step further out. */
const subItem = (one: string, two: string) =>
  `<ul><li><p>a</p>${list('b', one)}</li><li><p>${two}</p></li></ul>`

test.each<[what: string, clipboard: () => Record<string, string>, place: string, after: string]>([
  ['plain lines', () => ({ 'text/plain': 'one\ntwo' }), list('a|b', 'c'), list('aone', 'two|b', 'c')],
  ['paragraphs', () => ({ 'text/html': '<p>one</p><p>two</p>' }), list('|'), list('one', 'two|')],
  ['lines with empty ones between', () => ({ 'text/plain': 'one\n\n\ntwo' }), list('|'), list('one', 'two|')],
  [
    'paragraphs of a mail',
    () => ({ 'text/html': '<p>one</p><p>&nbsp;</p><div><br></div><div>two</div>' }),
    list('|'),
    list('one', 'two|'),
  ],
  ['tasks', () => copied(tasks(task('|one', true), task('two|', true))), list('|'), list('one', 'two|')],
  ['lines of a memo', () => copied('<p>o|ne</p><p>two|</p>'), list('a|'), list('ane', 'two|')],
  ['lines of a quote', () => copied(quote('|one', 'two|')), list('|', 'b'), list('one', 'two|', 'b')],
  [
    'a list and the line below',
    () => copied(`${list('|one')}<p>two|</p>`),
    list('|', 'b'),
    list('one', 'two|', 'b'),
  ],
])('%s become items in a list', (_what, clipboard, place, after) => {
  const memo = takeCaret(openMemo(place))
  pasteInto(memo, clipboard())
  expect(withCaret(memo)).toBe(after)
})

test.each([
  ['a list and the lines below it', `${list('|a', 'b')}<h1>c</h1><p>d|</p>`],
  ['a list and an empty line', `${list('|a', 'b')}<p>|</p>`],
  ['two lists', `${list('|a')}<p>b</p>${list('c', 'd|')}`],
  ['a quote and the line below it', `${quote('|a')}<p>b|</p>`],
])('what is pasted in the place of %s stays what it is', (_what, content) => {
  const memo = takeCaret(openMemo(content))
  pasteInto(memo, copied(`<h1>|new</h1>${numbered('one')}<p>two|</p>`))
  expect(withCaret(memo)).toBe(`<h1>new</h1>${numbered('one')}<p>two|</p>`)
})

test.each([
  [
    'first',
    `<p>|a</p>${numbered('b|', 'c')}`,
    `<h1>|new</h1>${numbered('one|')}`,
    `<h1>new</h1>${numbered('one|', 'c')}`,
  ],
  ['last', `${numbered('a', '|b')}<p>|</p>`, numbered('|one', 'two|'), numbered('a', 'one', 'two|')],
])(
  'a new version of the %s items and the line beside them goes on with the list',
  (_which, content, pasted, after) => {
    const memo = takeCaret(openMemo(content))
    pasteInto(memo, copied(pasted))
    expect(withCaret(memo)).toBe(after)
  },
)

test('lines of a quote go on with another one', () => {
  const memo = takeCaret(openMemo(quote('a', '|')))
  pasteInto(memo, copied(quote('|one', 'two|')))
  expect(withCaret(memo)).toBe(quote('a', 'one', 'two|'))
})

const PLACES = [(line: string) => `<p>${line}</p>`, (line: string) => `<h1>${line}</h1>`, quote, cell, column]
const LISTS = [list, numbered, (line: string) => tasks(task(line, false))]

/** Each line with the types of the blocks around it. */
function linesOf({ state: { doc } }: Editor) {
  const lines: { text: string; kind: string }[] = []
  doc.descendants((node, position) => {
    if (!node.isTextblock) return
    const $line = doc.resolve(position + 1)
    const types = Array.from({ length: $line.depth }, (_, depth) => $line.node(depth + 1).type.name)
    lines.push({ text: node.textContent, kind: types.join(' ') })
  })
  return lines
}

test.each([
  ['a line', '<p>|new</p><p>|</p>'],
  ['a line above a list', `<p>|new</p>${list('|b')}`],
  ['a line above columns', `<p>|new</p>${column('|b')}`],
  ['a heading', '<h1>|new</h1><p>|b</p>'],
  ['an item', list('|new', '|b')],
  ['a sub-item', subItem('|new', '|b')],
  ['a task', tasks(task('|new', true), task('|b', false))],
  ['a line of a quote', quote('|new', '|b')],
  ['a line of a cell', cell('|new', '|b')],
  ['a line of a column', column('|new', '|b')],
])('%s that is copied with its line break is a line of its own in each place', (_what, source) => {
  const clipboard = copied(source)
  const memo = openMemo()
  for (const place of [...PLACES, ...LISTS]) {
    const paste = (line: string) => {
      memo.commands.setContent(place(line))
      pasteInto(takeCaret(memo), clipboard)
      memo.state.doc.check()
      if (LISTS.includes(place)) expect(memo.state.doc.firstChild!.childCount).toBe(2)
      return linesOf(memo)
    }
    memo.commands.setContent(place('old'))
    const [old] = linesOf(memo)
    const [pasted, ...others] = paste('|old')
    expect([pasted.text, others]).toEqual(['new', [old]])
    expect(paste('old|').map(({ text }) => text)).toEqual(['oldnew', ''])
    expect(paste('|').map(({ text }) => text)).toEqual(['new', ''])
  }
})

test.each([
  ['an item before a line', list('|one', '|two'), '<p>a</p><p>|b</p>', `<p>a</p>${list('one')}<p>|b</p>`],
  [
    'sub-items before a line',
    `${subItem('|one', 'two')}<p>|</p>`,
    '<p>|b</p>',
    `${list('one', 'two')}<p>|b</p>`,
  ],
  ['lines before a heading', '<p>|one</p><p>two|</p>', '<h1>|b</h1>', '<p>one</p><h1>two|b</h1>'],
  ['a line above a list', `<p>|one</p>${list('|two')}`, '<p>|</p>', '<p>one</p><p>|</p>'],
  [
    'a line within an item',
    '<p>|one</p><p>|two</p>',
    '<ul><li><p>a</p><p>|b</p></li></ul>',
    '<ul><li><p>a</p><p>one</p><p>|b</p></li></ul>',
  ],
])('pasting %s leaves each line what it is', (_what, content, place, after) => {
  const memo = takeCaret(openMemo(place))
  pasteInto(memo, copied(content))
  expect(withCaret(memo)).toBe(after)
})

test('lines take the place of a selected card, and of nothing beside it', () => {
  const memo = openMemo('<hr><hr><p>a</p>')
  memo.commands.setNodeSelection(0)
  pasteInto(memo, { 'text/plain': 'one\ntwo' })
  expect(withCaret(memo)).toBe('<p>one</p><p>two|</p><hr><p>a</p>')
})

test('an address in lines that are pasted before another one becomes a link', () => {
  const memo = takeCaret(openMemo('<p>|b</p>'))
  pasteInto(memo, { 'text/plain': 'https://example.com/a\none\n' })
  expect(withCaret(memo)).toMatch(/href="https:\/\/example.com\/a".*<p>one<\/p><p>\|b<\/p>$/)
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

/** Drags the selected text to a place in the line with the given text, or some pixels beside it. */
function dragTo({ view }: Editor, text: string, offset: number, beside = 0) {
  let place = 0
  view.state.doc.descendants((node, position) => {
    if (node.text?.startsWith(text)) place = position + offset
  })
  const fire = (type: string, position: number, beside = 0) => {
    const { left, top, bottom } = view.coordsAtPos(position)
    const at = { clientX: left + beside, clientY: (top + bottom) / 2, bubbles: true, cancelable: true }
    view.dom.dispatchEvent(new DragEvent(type, { dataTransfer: new DataTransfer(), ...at }))
  }
  fire('dragstart', view.state.selection.from + 1)
  fire('drop', place, beside)
}

test.each<[where: string, place: string, offset: number, after: string, beside?: number]>([
  ['behind an item', list('a'), 1, list('a|one', 'two|')],
  ['before an item', list('a'), 0, list('|one', 'two|a')],
  ['on the number of an item', numbered('a'), 0, numbered('|one', 'two|a'), -10],
  ['before a heading', '<h1>a</h1>', 0, '<p>|one</p><h1>two|a</h1>'],
  ['into code', `${code('a\nb')}<p></p>`, 1, `${code('a|one\ntwo|\nb')}<p></p>`],
  ['before code', `${code('a\nb')}<p></p>`, 0, `${code('|one\ntwo|a\nb')}<p></p>`],
])('lines that are dragged %s stand there as if they were pasted', (_where, place, offset, after, beside) => {
  const memo = takeCaret(openMemo(`<p>|one</p><p>two|</p>${place}`))
  const before = withCaret(memo)
  dragTo(memo, 'a', offset, beside)
  expect(withCaret(memo)).toBe(`<p></p>${after}`)
  memo.commands.undo()
  expect(withCaret(memo)).toBe(before)
})

test('a list that is dragged elsewhere leaves nothing behind', () => {
  const memo = takeCaret(openMemo(`<p>a</p>${list('|one', 'two|')}<p>b</p>`))
  dragTo(memo, 'b', 1)
  expect(memo.getHTML().match(/<li/g)).toHaveLength(1)
  expect(memo.state.doc.textContent).toBe('abonetwo')
})

test.each<[string, (memo: Editor) => unknown]>([
  ['everything', memo => memo.commands.selectAll()],
  ['two lines', memo => memo.commands.setTextSelection({ from: 1, to: 9 })],
])('%s dropped on itself stays there', (_what, select) => {
  const memo = openMemo('<p>one</p><p>two</p><p>three</p>')
  select(memo)
  const { doc, selection } = memo.state
  dragTo(memo, 'two', 1)
  expect(memo.state.doc).toBe(doc)
  expect(memo.state.selection).toEqual(selection)
})

test('a card among lines that are dragged into code stays a card', () => {
  const memo = takeCaret(openMemo('<p>|one</p><hr><p>two|</p><pre><code>a</code></pre>'))
  dragTo(memo, 'a', 1)
  expect(memo.getJSON().content.filter(({ type }) => type === 'horizontalRule')).toHaveLength(1)
})
