import { Node } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { NodeSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { ensureBlockIds } from '../blockIds.ts'

afterEach(() => document.body.replaceChildren())

const list = (...items: string[]) => `<ul>${items.map(item => `<li>${item}</li>`).join('')}</ul>`
const centred = (text: string) => `<p data-indent="2" style="text-align: center">${text}</p>`

test.each<[keys: string, what: string, before: string, after: string]>([
  [
    'Backspace',
    'takes a line out one level',
    '<p>a</p><p data-indent="2">|b</p>',
    '<p>a</p><p data-indent="1">|b</p>',
  ],
  ['Backspace', 'then joins it', '<p>a</p><p>|b</p>', '<p>a|b</p>'],
  ['Backspace', 'deletes what is selected', '<p data-indent="2">|ab|c</p>', '<p data-indent="2">|c</p>'],
  ['Delete', 'never takes a line out', '<p data-indent="2">|ab</p>', '<p data-indent="2">|b</p>'],
  ['Backspace', 'removes an empty first heading', '<h1>|</h1><p>a</p>', '<p>|a</p>'],
  ['Backspace', 'leaves a memo one line', '<h1>|</h1>', '<p>|</p>'],
  ['Backspace', 'joins two lines of an item', list('<p>a</p><p>|b</p>'), list('<p>a|b</p>')],
  ['Backspace', 'removes an empty line of an item', list('<p>a</p><p>|</p>'), list('<p>a|</p>')],
  [
    'Backspace',
    'takes an item out of its list',
    list('<p>a</p>', '<p>|b</p>'),
    `${list('<p>a</p>')}<p>|b</p>`,
  ],
  [
    'Backspace',
    'then joins it, and what follows goes on counting',
    `<ol><li><p>a</p></li></ol><p>|b</p><ol><li><p>c</p></li></ol>`,
    `<ol><li><p>a|b</p></li><li><p>c</p></li></ol>`,
  ],
  [
    'Delete',
    'brings up the first item of a list',
    `<p>a|</p>${list('<p>b</p>', '<p>c</p>')}`,
    `<p>a|b</p>${list('<p>c</p>')}`,
  ],
  [
    'Delete',
    'brings up an item from above others',
    `<p>a|</p>${list(`<p>b</p>${list('<p>c</p>')}`, '<p>d</p>')}`,
    `<p>a|b</p>${list('<p>c</p>', '<p>d</p>')}`,
  ],
  [
    'Delete',
    'does so below an item, too',
    list(`<p>a|</p>${list(`<p>b</p>${list('<p>c</p>')}`, '<p>d</p>')}`),
    list(`<p>a|b</p>${list('<p>c</p>', '<p>d</p>')}`),
  ],
  ['Delete', 'brings up the line below a list', `${list('<p>a|</p>')}<p>b</p>`, list('<p>a|b</p>')],
  [
    'Delete',
    'joins the lists around an empty line',
    `${list('<p>a</p>')}<p>|</p>${list('<p>b</p>')}`,
    list('<p>a</p>', '<p>|b</p>'),
  ],
  ['Delete', 'brings up a line of a quote', '<p>a|</p><blockquote><p>b</p></blockquote>', '<p>a|b</p>'],
  [
    'Delete',
    'takes an empty quote away above a card',
    '<blockquote><p>|</p></blockquote><hr>',
    '<p>|</p><hr>',
  ],
  ['Delete', 'takes an empty item away above a card', `${list('<p>|</p>')}<hr>`, '<p>|</p><hr>'],
  [
    'Delete',
    'stays in a cell',
    '<table><tr><td><p>a|</p></td></tr></table><p>b</p>',
    '<table><tr><td><p>a|</p></td></tr></table><p>b</p>',
  ],
  [
    'Delete',
    'stays in an empty cell',
    '<table><tr><td><p>|</p></td><td><p>b</p></td></tr></table>',
    '<table><tr><td><p>|</p></td><td><p>b</p></td></tr></table>',
  ],
  [
    'Enter',
    'keeps the indent and nothing else',
    centred('<strong>a|</strong>'),
    `${centred('<strong>a</strong>')}<p data-indent="2">|</p>`,
  ],
  ['Enter', 'ends the indent in an empty line', '<p data-indent="3">|</p>', '<p>|</p>'],
  [
    'Enter',
    'goes on in an indented list',
    list('<p data-indent="1">a|</p>'),
    list('<p data-indent="1">a</p>', '<p data-indent="1">|</p>'),
  ],
  [
    'ControlOrMeta>}a{/ControlOrMeta}{Enter',
    'puts an empty line in the place of it all',
    '<h1>a|</h1><p>b</p>',
    '<p>|</p>',
  ],
  ['Enter', 'replaces a line that is selected with its end', '<p>|a</p><p>|b</p>', '<p></p><p>|b</p>'],
  ['Enter', 'leaves the line below it what it is', '<h1>|a</h1><p>|b</p>', '<p></p><p>|b</p>'],
  ['x', 'leaves the line below it what it is', '<h1>|a</h1><p>|b</p>', '<p>x|b</p>'],
  [
    'Enter',
    'parts the selected items',
    list('<p>a|b</p>', '<p>c</p>', '<p>d|e</p>'),
    list('<p>a</p>', '<p>|e</p>'),
  ],
  [
    'Enter',
    'leaves an item of a list that is selected whole',
    `<blockquote><p>a</p>${list('<p>|b</p>', '<p>c|</p>')}</blockquote>`,
    `<blockquote><p>a</p>${list('<p>|</p>')}</blockquote>`,
  ],
  ['Tab', 'indents', '<p>a|</p>', '<p data-indent="1">a|</p>'],
  ['Tab', 'stays in the memo at the last level', '<p data-indent="8">a|</p>', '<p data-indent="8">a|</p>'],
  [
    'Tab',
    'indents code',
    '<p></p><pre><code>a|</code></pre><p></p>',
    '<p></p><pre><code>a  |</code></pre><p></p>',
  ],
  ['Tab', 'stays in a heading', '<h1>a|</h1>', '<h1>a|</h1>'],
  ['Tab', 'stays in the first item', list('<p>a|</p>'), list('<p>a|</p>')],
  ['Shift>}{Tab', 'takes the indent away', '<p data-indent="1">a|</p>', '<p>a|</p>'],
  ['Shift>}{Tab', 'stays in a line without an indent', '<p>a|</p>', '<p>a|</p>'],
  [
    'Shift>}{Tab',
    'takes the first item out of its list',
    list('<p>a|</p>', '<p>b</p>'),
    `<p>a|</p>${list('<p>b</p>')}`,
  ],
  ['Tab', 'nests a list item', list('<p>a</p>', '<p>|b</p>'), list(`<p>a</p>${list('<p>|b</p>')}`)],
])('%s %s', async (keys, _what, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard(`{${keys}}`)
  expect(memo.view.hasFocus()).toBe(true)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test('Shift+Tab stays in the memo when all of it is selected', async () => {
  const memo = openMemo('<p>a</p><p>b</p>')
  memo.view.focus()
  memo.commands.selectAll()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}x')
  expect(memo.getText()).toBe('x')
})

test('Tab goes on to the next cell of a table, and from the last one into a new row', async () => {
  const memo = takeCaret(openMemo('<table><tr><td>|a</td><td>b</td></tr></table>'))
  await userEvent.keyboard('{Tab}c{Tab}d{Tab}e')
  expect(drawTable(memo.state.doc)).toBe('ac/de')
})

test('a letter typed over selected cells replaces only the one where the selection began', async () => {
  const memo = openMemo('<table><tr><td>a</td><td>b</td><td>c</td></tr></table>')
  const [anchorCell, headCell] = [7, 12]
  memo.view.focus()
  memo.commands.setCellSelection({ anchorCell, headCell })
  await userEvent.keyboard('de')
  expect(drawTable(memo.state.doc)).toBe('adec')
  // On a busy machine, each letter is a step of its own.
  for (let step = 0; step < 2; step++) memo.commands.undo()
  expect(drawTable(memo.state.doc)).toBe('abc')
})

test.each([
  ['a picture', 'below it', '<p>a</p><img src="/b">', 'a|[image]|x'],
  ['a divider', 'into the empty line below', '<hr><p></p><p>a</p>', '[horizontalRule]|x|a'],
  ['a picture', 'below it in its cell', '<table><td><img src="/a"></td><td>b</td></table>', '[image]|x|b'],
  ['a formula', 'right behind it', '<p>a<span data-type="katex" text="b"></span>c</p>', 'a[katex]xc'],
])('a letter on %s goes %s, and undo selects that again', async (_what, _where, content, after) => {
  const [memo] = openSharedMemo(1, content).editors
  ensureBlockIds(memo)
  const look = () =>
    memo.state.doc.textBetween(0, memo.state.doc.content.size, '|', ({ type }) => `[${type.name}]`)
  const before = look()
  memo.view.focus()
  memo.state.doc.descendants(({ isAtom, isText }, position) => {
    if (isAtom && !isText) memo.commands.setNodeSelection(position)
  })
  const { selection } = memo.state
  await userEvent.keyboard('x')
  expect(look()).toBe(after)
  memo.commands.undo()
  expect(look()).toBe(before)
  expect(memo.state.selection.eq(selection)).toBe(true)
})

test('a memo that is only a picture takes letters as soon as it has the focus', async () => {
  const [memo] = openSharedMemo(1, '<img src="/a">').editors
  memo.view.focus()
  await userEvent.keyboard('b')
  expect(memo.state.doc.children.map(({ type, textContent }) => type.name + textContent)).toEqual([
    'image',
    'paragraphb',
  ])
})

test('Delete in the browser’s menu leaves a divider behind the selected lines', async () => {
  const memo = takeCaret(openMemo(list('<p>a|b</p>', '<p>c|d</p><hr>')))
  const press = { key: 'Unidentified', windowsVirtualKeyCode: 229, commands: ['deleteBackward'] }
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press })
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(list('<p>a|d</p><hr>')))))
})

test('a word that the browser corrects stays in its line while a card is selected', async () => {
  const memo = openMemo('<hr><p>teh end</p>')
  memo.view.focus()
  memo.commands.setNodeSelection(0)
  memo.view.dom.querySelector('p')!.firstChild!.nodeValue = 'the end'
  await expect.poll(() => memo.getText({ blockSeparator: '|' })).toMatch(/^\W*the end$/)
})

test('Backspace below a table selects its cells first, and below a nested list that list', async () => {
  const memo = takeCaret(openMemo('<table><tr><td>a</td><td>b</td></tr></table><p>|</p>'))
  await userEvent.keyboard('{Backspace}')
  const { selection, doc } = memo.state
  expect(selection instanceof CellSelection && selection.ranges).toHaveLength(2)
  expect(doc.childCount).toBe(2)

  const item = takeCaret(openMemo(list(`<p>a</p>${list('<p>b</p>')}<p>|c</p>`)))
  await userEvent.keyboard('{Backspace}')
  expect((item.state.selection as NodeSelection).node.type.name).toBe('bulletList')
  expect(item.state.doc.textContent).toBe('abc')
})

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column"><p>${content}</p></div><div data-type="columnTool"></div>`).join('')}</div>`

test.each([
  ['Backspace', 'a table', '<p>a</p><table><tr><td>b</td></tr></table><p>c|</p>', 'abx'],
  ['Backspace', 'a divider', '<p>a</p><hr><p>b|</p>', 'a-x'],
  ['Backspace', 'columns', `${columns('a', 'b')}<p>c|</p>`, 'abx'],
  ['Delete', 'a table', '<p>a|b</p><table><tr><td>c</td></tr></table><p>d</p>', 'axcd'],
  ['Backspace', 'the top of a column', columns('a', 'bc|d'), 'axd'],
  ['Backspace', 'the column that it has emptied', columns('a', 'b', 'c|'), 'abx'],
])(
  '%s that is held down stops at %s, and the next letter replaces nothing',
  async (key, _what, content, left) => {
    const memo = takeCaret(openMemo(content))
    ensureBlockIds(memo)
    await userEvent.keyboard(`{${key}>6/}x`)
    const { doc } = memo.state
    const text = doc.textBetween(0, doc.content.size, '', ({ type }) =>
      type.name === 'horizontalRule' ? '-' : '',
    )
    expect(text).toBe(left)
  },
)

test.each([
  ['Backspace', '<p>ab</p>', '<p>|cd</p>'],
  ['Delete', '<p>ab|</p>', '<p>cd</p>'],
  ['Delete', '<blockquote><p>ab|</p></blockquote>', '<p>cd</p>'],
])('%s beside words selects a card first, then deletes it: %s', async (key, above, below) => {
  const memo = takeCaret(openMemo(above + below))
  const card = { type: 'fileCard', attrs: { fileName: 'a.pdf', src: '/a.pdf' } }
  memo.commands.insertContentAt(memo.state.doc.child(0).nodeSize, card, { updateSelection: false })
  const blocks = () => memo.state.doc.children.map(block => block.textContent || block.type.name)
  await userEvent.keyboard(`{${key}}`)
  expect(blocks()).toEqual(['ab', 'fileCard', 'cd'])
  await userEvent.keyboard(`{${key}}`)
  expect(blocks()).toEqual(['ab', 'cd'])
})

/** Stands in for the card of a meeting. */
const MeetingCard = Node.create({
  name: 'aiMeetingNote',
  group: 'block',
  atom: true,
  parseHTML: () => [{ tag: 'meeting-card' }],
  renderHTML: () => ['meeting-card'],
})

test('Backspace behind a card that ends the memo selects it, also below a list', async () => {
  const memo = openMemo(`${list('<p>a</p>')}<hr>`)
  const end = memo.state.doc.content.size
  memo.commands.setNodeSelection(end - 1)
  memo.view.focus()
  await userEvent.keyboard('{ArrowRight}{Backspace}')
  expect((memo.state.selection as NodeSelection).node?.type.name).toBe('horizontalRule')
})

test('Backspace below a meeting card removes the line, then the card; Delete leaves the card alone', async () => {
  const open = (content: string) => {
    const element = document.body.appendChild(document.createElement('div'))
    return takeCaret(
      createPageEditor({ element, extensions: [...EditorExtensionKit(), MeetingCard], content }),
    )
  }
  const blocks = (memo: ReturnType<typeof open>) => memo.state.doc.children.map(block => block.type.name)

  const memo = open('<p>a</p><meeting-card></meeting-card><p>|</p><p>b</p>')
  await userEvent.keyboard('{Backspace}')
  expect(blocks(memo)).toEqual(['paragraph', 'aiMeetingNote', 'paragraph'])
  expect(memo.state.selection).toBeInstanceOf(GapCursor)
  memo.view.dispatch(memo.state.tr.insertText('x', 1))
  await userEvent.keyboard('{Backspace}')
  expect(withCaret(memo)).toBe('<p>xa|</p><p>b</p>')

  const last = open('<meeting-card></meeting-card><p>|</p>')
  await userEvent.keyboard('{Delete}')
  expect(blocks(last)).toEqual(['aiMeetingNote'])
})

const tasks = (...items: string[]) =>
  `<ul data-type="taskList">${items.map(item => `<li data-type="taskItem">${item}</li>`).join('')}</ul>`

test.each([
  ['1', '<p>a|</p>', '<h1>a|</h1>'],
  ['1', list('<p>a|</p>', '<p>b</p>'), `<h1>a|</h1>${list('<p>b</p>')}`],
  ['4', '<h1>a|</h1>', tasks('<p>a|</p>')],
  ['5', '<p></p><pre><code>a|</code></pre><p></p>', `<p></p>${list('<p>a|</p>')}<p></p>`],
  ['4', `<p>|a</p>${list('<p>b</p>')}<p>c|</p>`, tasks('<p>|a</p>', '<p>b</p>', '<p>c|</p>')],
  ['6', '<p>a|</p>', '<ol><li><p>a|</p></li></ol>'],
  ['-', '<p>a|</p>', '<p>a</p><hr><p>|</p>'],
])('Ctrl+Alt+%s turns %s into %s', async (key, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard(`{ControlOrMeta>}{Alt>}${key}{/Alt}{/ControlOrMeta}`)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test.each([
  ['b', list('<p>a|</p>'), `<blockquote>${list('<p>a|</p>')}</blockquote>`],
  ['7', '<p>|a</p><h1>b|</h1>', '<ol><li><p>|a</p></li><li><p>b|</p></li></ol>'],
  ['8', '<p>|a</p><h1>b|</h1>', list('<p>|a</p>', '<p>b|</p>')],
  ['9', '<p>|a</p><h1>b|</h1>', tasks('<p>|a</p>', '<p>b|</p>')],
])('Ctrl+Shift+%s does what its button does to %s', async (key, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard(`{ControlOrMeta>}{Shift>}${key}{/Shift}{/ControlOrMeta}`)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test('every key can be undone by itself, and Backspace takes back what typing was turned into', async () => {
  const memo = takeCaret(openSharedMemo(1, '<p>|</p>').editors[0])
  await userEvent.keyboard('# ')
  expect(withCaret(memo)).toBe('<h1>|</h1>')
  await userEvent.keyboard('{Backspace}y{Tab}')
  expect(withCaret(memo)).toBe('<p data-indent="1"># y|</p>')
  memo.commands.undo()
  expect(withCaret(memo)).toBe('<p># y|</p>')
})

test('the keypress that WebKit sends for Escape replaces no selected block', () => {
  const memo = openMemo('<p>a</p><hr><p>b</p>')
  const before = memo.getHTML()
  memo.commands.setNodeSelection(3)
  memo.view.dom.dispatchEvent(new KeyboardEvent('keypress', { charCode: 27, keyCode: 27, bubbles: true }))
  expect(memo.getHTML()).toBe(before)
})

test('keys on a checkbox or on a heading’s button leave the selected block alone', async () => {
  const memo = openMemo(`${tasks('<p>a</p>', '<p>b</p>')}<h1>c</h1><p>d</p><hr><p>e</p>`)
  // The blocks get their ids a moment later, which ends a selection.
  await expect.poll(() => memo.getHTML()).toContain('<hr data-id')
  const selectRule = () => {
    memo.view.focus()
    memo.commands.setNodeSelection(memo.state.doc.content.size - 4)
  }
  selectRule()
  const [first, second] = memo.view.dom.querySelectorAll('input')
  first.focus()
  await userEvent.keyboard('x {Backspace}{Tab}')
  expect(document.activeElement).toBe(second)
  expect(first.checked).toBe(true)
  expect((memo.state.selection as NodeSelection).node?.type.name).toBe('horizontalRule')

  selectRule()
  memo.view.dom.querySelector<HTMLElement>('.richkit-heading-fold')!.focus()
  await userEvent.keyboard('x')
  expect(withCaret(memo)).toMatch(/<hr><p>x\|e<\/p>$/)
})

test('Tab leads into a selected card', async () => {
  const memo = openMemo(`<h1>a</h1><p>b</p>`)
  memo.commands.insertContentAt(0, { type: 'fileCard', attrs: { fileName: 'a.pdf', src: '/a.pdf' } })
  memo.view.focus()
  memo.commands.setNodeSelection(0)
  await userEvent.keyboard('{Tab}')
  expect(memo.view.nodeDOM(0)!.contains(document.activeElement)).toBe(true)
})

test('with Caps Lock on, redo undoes nothing where nothing is left to redo', () => {
  for (const memo of [openSharedMemo(1, '<p></p>').editors[0], openMemo('<p></p>')]) {
    memo.commands.insertContent('kept')
    const redo = new KeyboardEvent('keydown', { key: 'z', keyCode: 90, ctrlKey: true, shiftKey: true })
    memo.view.someProp('handleKeyDown', handle => handle(memo.view, redo))
    expect(memo.getText()).toContain('kept')
  }
})
