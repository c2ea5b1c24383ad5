import type { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { afterEach, expect, test, vi } from 'vitest'
import { runAction } from '../../editing/actions.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

/** A memo that several people have open, and its text as each of them sees it. */
function open(people: number, html: string) {
  const memo = openSharedMemo(people, html)
  const settle = () => {
    for (let round = 0; round < 3; round++) memo.synchronise()
    const texts = memo.editors.map(({ state: { doc } }) =>
      doc.textBetween(0, doc.content.size, ' ').trim().replace(/ +/g, ' '),
    )
    expect(new Set(texts).size).toBe(1)
    return texts[0]
  }
  settle()
  return { ...memo, settle }
}

/** The same once all blocks have their ids. */
function openWithIds(people: number, html: string) {
  vi.useFakeTimers()
  const memo = open(people, html)
  vi.advanceTimersByTime(5000)
  vi.useRealTimers()
  return memo
}

/** Moves a block in front of another, with the caret in it. */
function move({ state: { doc, tr }, view }: Editor, id: string, before: string) {
  const { node, position } = findBlock(doc, id)!
  tr.delete(position, position + node.nodeSize)
  const target = findBlock(tr.doc, before)!.position
  tr.insert(target, node)
  view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(target))))
}

/** Adds letters to the first text of a block, and leaves the caret there. */
function type({ state: { doc }, commands }: Editor, id: string, letters: string) {
  const { node, position } = findBlock(doc, id)!
  const text = node.isTextblock ? position : position + 1
  const end = text + doc.nodeAt(text)!.nodeSize - 1
  commands.insertContentAt(end, letters)
  return end + letters.length
}

const A = '<p data-id="a">one</p>'
const B = '<p data-id="b">two</p>'
const C = '<p data-id="c">three</p>'
const HEADING = '<h1 data-id="a">one</h1>'

test.each([
  ['the memo', A + B],
  ['the memo, where these differ', '<h1 data-id="a">one</h1><pre data-id="b"><code>two</code></pre>'],
  ['a quote', `<blockquote data-id="c">${A}${B}</blockquote>`],
  [
    'a list',
    '<ul data-id="c"><li data-id="a"><p data-id="d">one</p></li><li data-id="b"><p data-id="e">two</p></li></ul>',
  ],
  ['an item of a list', `<ul data-id="c"><li data-id="d">${A}${B}</li></ul>`],
  ['a cell', `<table data-id="c"><tr data-id="d"><td data-id="e">${A}${B}</td></tr></table>`],
])('blocks that change places in %s take along what others write in them', (_where, html) => {
  const { editors, settle } = open(3, html)
  const [mover, anna, mei] = editors
  type(anna, 'a', 'x')
  type(mei, 'b', 'y')
  move(mover, 'b', 'a')
  expect(settle()).toBe('twoy onex')
  type(anna, 'a', 'x')
  type(mei, 'b', 'y')
  mover.commands.undo()
  expect(settle().split(' ').sort()).toEqual(['onexx', 'twoyy'])
})

test.each([
  ['a', 'b'],
  ['b', 'a'],
])('undoing a move keeps what others wrote meanwhile, in %s', id => {
  const { editors, settle, showCarets } = open(2, `<p data-id="0">zero</p>${A}${B}`)
  const [mover, writer] = editors
  type(writer, id, 'x')
  settle()
  showCarets()
  const before = settle()
  move(mover, 'b', 'a')
  type(writer, id, 'y')
  settle()
  type(writer, id, 'z')
  mover.commands.undo()
  expect(settle()).toBe(before.replace('x', 'xyz'))
})

const SETTINGS: [what: string, html: string, attributes: Record<string, unknown>][] = [
  [
    'picture',
    '<div class="node-image"><img src="/a.svg" data-id="a"></div>',
    { desc: 'caption', align: 'right', width: 300 },
  ],
  [
    'mind map',
    '<div data-type="mindMap" data-id="a"></div>',
    { data: { nodeData: { id: 'root', topic: 'New', children: [] } } },
  ],
  ['code block', '<pre data-id="a"><code>one</code></pre>', { language: 'python' }],
  ['heading', HEADING, { textAlign: 'center' }],
]

function set({ view, state }: Editor, attributes: Record<string, unknown>) {
  const { tr } = state
  const { position } = findBlock(state.doc, 'a')!
  for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(position, name, value)
  view.dispatch(tr)
}

test.each(SETTINGS)('a moved %s takes along what somebody sets on it', (_what, html, attributes) => {
  for (const first of [0, 1]) {
    const { editors, copies, exchange, settle } = open(2, B + C + html)
    const [mover, writer] = editors
    set(writer, attributes)
    move(mover, 'a', 'b')
    exchange(copies[first])
    settle()
    for (const { state } of editors) expect(findBlock(state.doc, 'a')!.node.attrs).toMatchObject(attributes)
  }
})

test.each(SETTINGS)('undo brings a %s back with what others have set', (_what, html, attributes) => {
  for (const first of [0, 1]) {
    const { editors, copies, exchange, settle } = open(2, B + C + html)
    const [deleter, writer] = editors
    set(writer, attributes)
    const { position, node } = findBlock(deleter.state.doc, 'a')!
    deleter.commands.deleteRange({ from: position, to: position + node.nodeSize })
    exchange(copies[first])
    settle()
    deleter.commands.undo()
    settle()
    for (const { state } of editors) expect(findBlock(state.doc, 'a')!.node.attrs).toMatchObject(attributes)
  }
})

const TABLE = `<table data-id="c"><tr><td>${A}</td><td>${B}</td></tr></table>`

test.each<[string, string, (writer: Editor) => unknown]>([
  ['a row', TABLE, writer => writer.chain().addRowAfter().goToNextCell().run()],
  ['a column', TABLE, writer => writer.chain().addColumnAfter().goToNextCell().run()],
  ['an item', `<ul data-id="c"><li>${A}</li><li>${B}</li></ul>`, writer => writer.commands.enter()],
  ['a table', `<blockquote data-id="c">${A}${B}</blockquote>`, writer => runAction(writer, 'table')],
])('%s that somebody adds to what a colleague moves meanwhile comes along', (_what, html, add) => {
  for (const first of [0, 1]) {
    const { editors, copies, exchange, settle } = openWithIds(3, `<p data-id="z">start</p>${html}`)
    settle()
    const [mover, writer] = editors
    const drawn = () => String(findBlock(writer.state.doc, 'c')?.node)
    type(writer, 'b', 'y')
    add(writer)
    writer.commands.insertContent('x')
    const before = drawn()
    move(mover, 'c', 'z')
    exchange(copies[first])
    settle()
    expect(before).toContain('x')
    expect(drawn()).toBe(before)
  }
})

test('a table without ids stays single when two people open the memo at once', () => {
  const { settle } = openWithIds(2, '<table><tr><td>a</td><td>b</td></tr></table><p>one</p>')
  expect(settle()).toBe('a b one')
})

const columns = (...contents: string[]) =>
  `<div data-type="columns">${contents.map(content => `<div data-type="column">${content}</div>`).join('')}</div>`
test.each([
  ['beside another', A + B + C, B + columns(C, A), 'two three one'],
  ['out of a column', columns(A, B) + C, B + C + A, 'two three one'],
  ['into a quote that is new', A + B + C, `${B}<blockquote>${A}${C}</blockquote>`, 'two one three'],
])('a block that is moved %s takes along what others write in it', (_name, before, after, expected) => {
  const { editors, settle } = open(4, before)
  const [mover, ...writers] = editors
  for (const [at, id] of ['a', 'b', 'c'].entries()) type(writers[at], id, id)
  mover.commands.setContent(after)
  const withLetters = expected.replace('one', 'onea').replace('two', 'twob').replace('three', 'threec')
  expect(settle()).toBe(withLetters)
})

test('the caret stays behind letters that whoever moved the block adds to it later', () => {
  const { editors, copies, cross, hear, settle } = open(2, A + B)
  const [mover, writer] = editors
  mover.commands.setContent(B + columns(A, C))
  type(writer, 'a', 'xyz')
  cross(copies[1], copies[0])
  hear(copies[1])
  expect(settle()).toBe('two onexyz three')
  writer.view.dispatch(writer.state.tr.insertText('!'))
  expect(settle()).toBe('two onexyz! three')
})

test.each([
  ['a line', '<p data-id="a">one two</p>', 3, 'one| two'],
  ['a line at its start', '<p data-id="a">one two</p>', 0, '|one two'],
  ['an item', '<ul><li><p data-id="a">one two</p></li></ul>', 3, 'one| two'],
])('splitting %s takes along what a colleague writes behind', (_name, html, offset, expected) => {
  const { editors, settle, showCarets } = open(2, html)
  const [other, writer] = editors
  type(writer, 'a', '!')
  settle()
  showCarets()
  other.commands.setTextSelection(findBlock(other.state.doc, 'a')!.position + 1 + offset)
  other.commands.keyboardShortcut('Enter')
  type(writer, 'a', '?')
  settle()
  writer.view.dispatch(writer.state.tr.insertText('.'))
  settle()
  const lines: string[] = []
  other.state.doc.descendants(node => void (node.isTextblock && lines.push(node.textContent)))
  expect(lines.join('|').trim()).toBe(`${expected}!?.`)
})

test('an item that one splits while a colleague takes the one above out of their list stands once', () => {
  for (const first of [0, 1]) {
    const { editors, copies, exchange, settle, showCarets } = open(
      3,
      '<ul data-id="b"><li data-id="x"><p data-id="w">zero</p></li><li data-id="z"><p data-id="y">none</p></li><li data-id="c"><p data-id="a">one two</p></li></ul>',
    )
    const [one, other, writer] = editors
    writer.commands.setTextSelection(findBlock(writer.state.doc, 'a')!.position + 1 + 'one two'.length)
    showCarets()
    const [splitter, lifter] = first ? [other, one] : [one, other]
    splitter
      .chain()
      .setTextSelection(findBlock(splitter.state.doc, 'a')!.position + 4)
      .splitListItem('listItem')
      .run()
    lifter
      .chain()
      .setTextSelection(findBlock(lifter.state.doc, 'y')!.position + 1)
      .liftListItem('listItem')
      .run()
    exchange(copies[first])
    expect(settle().split(' ').sort()).toEqual(['none', 'one', 'two', 'zero'])
  }
})

const LIST = `<ul><li>${A}</li></ul>`

test.each([
  ['moved twice', B + A + C, B + A + C],
  ['moved to different places', B + A + C, B + C + A],
  ['made a heading and moved', HEADING + B + C, B + C + A],
  ['made a heading and an item', HEADING + B + C, LIST + B + C],
  ['made an item twice', LIST + B + C, LIST + B + C],
  ['made an item and a quote', LIST + B + C, `<blockquote>${A}</blockquote>${B}${C}`],
  ['moved into columns twice', B + columns(C, A), B + columns(C, A)],
])('a line that two people change before they hear of each other stands once: %s', (_name, ...after) => {
  for (const first of [0, 1]) {
    const { editors, copies, exchange, settle } = openWithIds(3, A + B + C)
    settle()
    for (const at of [0, 1]) editors[at].commands.setContent(after[at])
    exchange(copies[first])
    expect(settle().split(' ').sort()).toEqual(['one', 'three', 'two'])
    const { doc } = editors[2].state
    const empty: string[] = []
    doc.descendants(node => void (node.isTextblock && !node.childCount && empty.push(String(doc))))
    expect(empty).toEqual([])
  }
})

test('a line that two people moved stands once although one of them inserts a block before the other hears of it', () => {
  const { editors, copies, exchange, settle } = openWithIds(2, A + B + C)
  for (const editor of editors) move(editor, 'c', 'a')
  exchange(copies[0])
  exchange(copies[1])
  editors[1].commands.insertContentAt(0, '<p data-id="d">four</p>')
  expect(settle()).toBe('four three one two')
})

test.each([0, 1])(
  'a word stands once that one writes and makes a heading while a colleague moves its line (%i)',
  first => {
    const { editors, copies, exchange, settle } = open(2, A + B + C)
    const [mover, writer] = editors
    move(mover, 'c', 'a')
    const end = type(writer, 'c', 'NEW')
    writer.commands.setTextSelection(end)
    runAction(writer, 'heading1')
    exchange(copies[first])
    expect(settle().split(' ').sort()).toEqual(['one', 'threeNEW', 'two'])
  },
)

test('a new divider that a colleague deletes at once stays away', () => {
  const { editors, settle } = open(2, A + B)
  const [other, writer] = editors
  writer.commands.insertContentAt(0, '<hr>')
  settle()
  other.commands.deleteRange({ from: 0, to: 1 })
  settle()
  expect(String(writer.state.doc)).not.toContain('horizontalRule')
})

test('a block stays where somebody has moved it when a colleague writes beside it', () => {
  const cells = [`<blockquote data-id="d">${A}</blockquote>${B}`, C].map(cell => `<td>${cell}</td>`)
  const { editors, settle } = openWithIds(2, `<table><tr>${cells.join('')}</tr></table>`)
  const [mover, writer] = editors
  const { doc, tr } = mover.state
  const { node, position } = findBlock(doc, 'b')!
  tr.delete(position, position + node.nodeSize)
  mover.view.dispatch(tr.insert(findBlock(doc, 'a')!.position + 5, node))
  settle()
  type(writer, 'c', 'x')
  settle()
  expect(findBlock(mover.state.doc, 'd')!.node.textContent).toBe('onetwo')
  expect(mover.getJSON()).toEqual(writer.getJSON())
})
