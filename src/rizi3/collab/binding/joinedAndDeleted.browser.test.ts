import type { Editor } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

type Act = (editor: Editor) => void

const LINES =
  '<p data-id="a">one</p><p data-id="b">two</p><p data-id="c"><a href="https://c.example">three</a></p>'
const LIST = '<ul><li><p data-id="a">one</p></li><li><p data-id="b">two</p></li></ul><p data-id="c">three</p>'

const caretTo = (editor: Editor, id: string, offset: number) =>
  editor.commands.setTextSelection(findBlock(editor.state.doc, id)!.position + 1 + offset)
const type =
  (offset: number, text: string, id = 'b'): Act =>
  editor => {
    caretTo(editor, id, offset)
    editor.view.dispatch(editor.state.tr.insertText(text))
  }
const insert =
  (html: string): Act =>
  editor => {
    caretTo(editor, 'b', 3)
    editor.commands.insertContent(html)
  }
const press =
  (key: string, id: string, offset = 0): Act =>
  editor => {
    caretTo(editor, id, offset)
    editor.commands.keyboardShortcut(key)
  }
const remove =
  (id: string): Act =>
  editor => {
    const { position, node } = findBlock(editor.state.doc, id)!
    editor.view.dispatch(editor.state.tr.delete(position, position + node.nodeSize))
  }

const select =
  (first: string, last: string): Act =>
  ({ state, commands }) => {
    const [start, end] = [first, last].map(id => findBlock(state.doc, id)!)
    commands.setTextSelection({ from: start.position + 1, to: end.position + end.node.nodeSize - 1 })
  }

/** Deletes the break before a line together with the letter before that. */
const joinWithoutLastLetter =
  (id: string): Act =>
  editor => {
    const { position } = findBlock(editor.state.doc, id)!
    editor.view.dispatch(editor.state.tr.delete(position - 2, position + 1))
  }

/** Lines, with links in brackets and line breaks as slashes. */
function draw({ state }: Editor): string {
  const lines: string[] = []
  state.doc.descendants(node => {
    if (node.isTextblock) lines.push('')
    if (node.isText) lines.push(lines.pop() + (node.marks.length ? `[${node.text}]` : node.text!))
    else if (node.isInline) lines.push(`${lines.pop()}/`)
  })
  return lines.join('|')
}

test.each<[string, string, Act, Act, string]>([
  ['the next line joined to it', LINES, press('Backspace', 'b'), press('Backspace', 'c'), 'onetwo![three]'],
  ['letters at its end', LINES, press('Backspace', 'b'), type(3, 'xy'), 'onetwoxy!|[three]'],
  ['letters within', LINES, press('Backspace', 'b'), type(1, 'xy'), 'onetxy!wo|[three]'],
  [
    'a link and a new line',
    LINES,
    press('Backspace', 'b'),
    insert('<a href="https://x.example">x</a><br>y'),
    'onetwo[x]/y!|[three]',
  ],
  ['letters in a list', LIST, press('Delete', 'a', 3), type(3, 'xy'), 'onetwoxy!|three'],
  ['letters behind a shorter line', LINES, joinWithoutLastLetter('b'), type(3, 'xy'), 'ontwoxy!|[three]'],
  ['letters in a deleted line', LINES, remove('b'), type(3, 'xy'), 'one|xy!|[three]'],
  ['letters in the deleted first line', LINES, remove('a'), type(3, 'xy', 'a'), 'xy!|two|[three]'],
  ['nothing', LINES, remove('b'), () => {}, '!one|[three]'],
])(
  'keeps what somebody adds to a line that a colleague joins or deletes: %s',
  (_name, content, change, write, expected) => {
    for (const first of [0, 1]) {
      for (const ids of [
        [1, 2],
        [2, 1],
      ]) {
        const memo = openSharedMemo(3, content)
        memo.synchronise()
        for (const [at, id] of ids.entries()) memo.copies[at].clientID = id * 2 ** 29
        change(memo.editors[0])
        write(memo.editors[1])
        memo.exchange(memo.copies[first])
        memo.synchronise()
        memo.synchronise()
        memo.editors[1].view.dispatch(memo.editors[1].state.tr.insertText('!'))
        memo.synchronise()
        expect.soft(new Set(memo.editors.map(draw)), `${first} ${ids}`).toEqual(new Set([expected]))
      }
    }
  },
)

test.each([
  [3, 'onetwoxyz!|[three]'],
  [1, 'onetxyz!wo|[three]'],
])(
  'letters stay together of which only some had reached the server before a colleague joined the line: from %i on',
  (offset, expected) => {
    const { editors, copies, cross, hear, synchronise } = openSharedMemo(2, LINES)
    synchronise()
    for (const [at, copy] of copies.entries()) copy.clientID = (at + 1) * 2 ** 29
    const [other, writer] = editors
    press('Backspace', 'b')(other)
    type(offset, 'x')(writer)
    cross(copies[1], copies[0])
    type(offset + 1, 'yz')(writer)
    hear(copies[1])
    synchronise()
    synchronise()
    writer.view.dispatch(writer.state.tr.insertText('!'))
    synchronise()
    expect(editors.map(draw)).toEqual([expected, expected])
  },
)

test.each([
  ['behind', 20, 'call:Ask Mei for the keys你好!'],
  ['within', 7, 'call:Ask Mei你好! for the keys'],
  ['before', 0, 'call:n你好!Ask Mei for the keys'],
])(
  'a word that is composed %s a line stays there when a colleague joins that',
  (_where, offset, expected) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const lines = '<p data-id="a">call:</p><p data-id="b">Ask Mei for the keys</p>'
    const { editors, copies, cross, hear, synchronise } = openSharedMemo(2, lines)
    synchronise()
    const [writer, other] = editors
    type(offset, 'n')(writer)
    synchronise()
    press('Backspace', 'b')(other)
    const { head } = writer.state.selection
    writer.view.dispatch(writer.state.tr.insertText('你好', head - 1, head))
    cross(copies[0], copies[1])
    // What others do waits until the word is there.
    vi.setSystemTime(Date.now() + 1000)
    hear(copies[0])
    synchronise()
    writer.view.dispatch(writer.state.tr.insertText('!'))
    synchronise()
    expect(editors.map(draw)).toEqual([expected, expected])
  },
)

test.each<[string, Act, string]>([
  ['deletes it', ({ commands }) => commands.deleteNode('listItem'), 'one|two|three'],
  ['deletes the list', ({ commands }) => commands.deleteNode('bulletList'), 'three'],
  ['adds another above it', ({ commands }) => commands.keyboardShortcut('Enter'), 'one|two||new|three'],
])(
  'a list item that somebody has just written stands there once, or not at all, when a colleague %s',
  (_what, change, expected) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const { editors, synchronise } = openSharedMemo(2, LIST)
    const [other, writer] = editors
    synchronise()
    press('Enter', 'b', 3)(writer)
    writer.commands.insertContent('new')
    synchronise()
    caretTo(writer, 'c', 0)
    vi.setSystemTime(Date.now() + 3000)
    other.commands.setTextSelection(findBlock(other.state.doc, 'c')!.position - 'new'.length - 3)
    change(other)
    synchronise()
    synchronise()
    expect(editors.map(draw)).toEqual([expected, expected])
  },
)

const pasteOver =
  (choose: Act, html: string): Act =>
  editor => {
    choose(editor)
    editor.view.pasteHTML(html)
  }

test.each<[string, string, Act, string]>([
  [
    'pastes the memo without them',
    LINES,
    pasteOver(({ commands }) => commands.selectAll(), '<p>two</p><p>three</p>'),
    'two|three',
  ],
  [
    'pastes some lines without them',
    LINES,
    pasteOver(select('a', 'b'), '<p>one</p><p>two</p>'),
    'one|two|[three]',
  ],
  [
    'pastes the item without them',
    LIST,
    pasteOver(select('b', 'b'), '<ul><li><p>two</p></li></ul>'),
    'one|two|three',
  ],
  [
    'deletes their line below one with the same words',
    LINES.replace('one', 'one or two, or'),
    remove('b'),
    'one or two, or|[three]',
  ],
])(
  'words that a colleague has just written go when somebody %s, until undo',
  (_what, content, change, expected) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const { editors, synchronise } = openSharedMemo(2, content)
    const [other, writer] = editors
    synchronise()
    type(3, ' at ten')(writer)
    synchronise()
    const before = draw(other)
    vi.setSystemTime(Date.now() + 800)
    change(other)
    for (let round = 0; round < 2; round++) synchronise()
    expect(editors.map(draw)).toEqual([expected, expected])
    other.commands.undo()
    for (let round = 0; round < 2; round++) synchronise()
    expect(editors.map(draw)).toEqual([before, before])
  },
)

test('an item that somebody indents stands once where a colleague turns the list into lines', () => {
  const { editors, synchronise } = openSharedMemo(2, LIST)
  const [other, writer] = editors
  synchronise()
  caretTo(writer, 'b', 0)
  writer.commands.sinkListItem('listItem')
  const [from, to] = ['a', 'b'].map(id => findBlock(other.state.doc, id)!.position + 1)
  other.chain().setTextSelection({ from, to }).toggleBulletList().run()
  synchronise()
  synchronise()
  expect(editors.map(draw)).toEqual(['one|two|three', 'one|two|three'])
})

test('the letters of which a word is composed go although a colleague has joined the line meanwhile', () => {
  const { editors, copies, exchange, synchronise } = openSharedMemo(2, LINES)
  const [other, writer] = editors
  type(3, 'wo men')(writer)
  synchronise()
  press('Backspace', 'b')(other)
  exchange(copies[0])
  const end = writer.state.selection.head
  writer.view.dispatch(writer.state.tr.insertText('我们', end - 6, end))
  synchronise()
  synchronise()
  expect(editors.map(draw)).toEqual(['onetwo我们|[three]', 'onetwo我们|[three]'])
})

test('two people who begin to write in the same empty line both go on there', () => {
  const { editors, copies, synchronise, cross } = openSharedMemo(
    2,
    '<p data-id="a"></p><p data-id="b">end</p>',
  )
  const type = (letters: string) => {
    for (const [at, { view }] of editors.entries()) view.dispatch(view.state.tr.insertText(letters[at]))
  }
  for (const { commands } of editors) commands.setTextSelection(1)
  for (const letters of ['ax', 'by', 'cz']) {
    type(letters)
    cross(copies[0], copies[1])
    synchronise()
  }
  const [line] = editors.map(({ state }) => state.doc.firstChild!.textContent)
  expect([...line].filter(letter => 'abc'.includes(letter)).join('')).toBe('abc')
  expect([...line].filter(letter => 'xyz'.includes(letter)).join('')).toBe('xyz')
})
