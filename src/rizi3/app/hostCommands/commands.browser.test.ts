import '../features.ts'
import { Editor, type Extensions } from '@tiptap/core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { registeredFeatures } from '../../editing/features.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import { getEventTypeByCommandId } from '../../shell/bus/commandRouting.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { selectedLines, selectLines } from '../../tables/selection/lineSelection.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { COMMANDS, OnToolbarBlockCommand } from './commands.ts'

const host = openTestContainer({ _name: 'memo' })
let end = () => {}

beforeEach(() => {
  end = OnToolbarBlockCommand()
})

afterEach(() => {
  end()
  document.body.replaceChildren()
})

/** Opens a memo with its first three letters selected. */
function open(content: string): Editor {
  const [editor] = openSharedMemo(1, content).editors
  useEditorStore.setState({ editor })
  let first = 0
  editor.state.doc.descendants((node, position) => {
    if (node.isText) first ||= position
  })
  editor.commands.setTextSelection({ from: first, to: first + 3 })
  return editor
}

/** Sends a command the way its host does. */
const press = (commandId: string, payload = {}) => host.send('toolbar.command.block', { commandId, payload })

/** What a memo holds, without ids and without the lines that come around code at its edges. */
// Without the widths of table columns: a code block widens its own.
const html = (memo: Editor) =>
  memo
    .getHTML()
    .replace(/ data-id="[^"]*"|^<p[^>]*><\/p>(?=<pre)|(?<=<\/pre>)<p[^>]*><\/p>$/g, '')
    .replace(/ colwidth="\d+"| style="(min-)?width: \d+px;"/g, '')

const LIST = '<ul><li><p>one</p></li><li><p>two</p></li></ul>'
const TABLE = '<table><tr><td><p>one</p><p>two</p></td></tr></table>'

test.each<[command: string, payload: object, before: string, after: string]>([
  ['editor.block.heading', { level: 2 }, '<p>one</p>', '<h2>one</h2>'],
  ['editor.block.heading', { level: 0 }, '<h2>one</h2>', '<p>one</p>'],
  ['editor.block.heading', { level: 0 }, LIST, '<p>one</p><ul><li><p>two</p></li></ul>'],
  ['editor.block.quote', {}, '<p>one</p>', '<blockquote><p>one</p></blockquote>'],
  ['editor.block.quote', {}, LIST, `<blockquote>${LIST}</blockquote>`],
  ['editor.block.quote', {}, `<blockquote>${LIST}</blockquote>`, LIST],
  ['editor.block.heading', { level: 2 }, `<ul><li><p>top</p>${LIST}</li></ul>`, `<h2>top</h2>${LIST}`],
  ['editor.block.heading', { level: 0 }, `<ul><li><p>top</p>${LIST}</li></ul>`, `<p>top</p>${LIST}`],
  ['editor.block.code', {}, '<p>one<br>two</p>', '<pre><code>one\ntwo</code></pre>'],
  ['editor.block.code', {}, '<pre><code>one\ntwo</code></pre>', '<p>one<br>two</p>'],
  ['editor.block.code', {}, LIST, '<pre><code>one\ntwo</code></pre>'],
  ['editor.block.code', {}, TABLE, '<table><tr><td><pre><code>one</code></pre><p>two</p></td></tr></table>'],
  ['editor.block.horizontalRule', {}, '<p>one</p><p>two</p>', '<p>one</p><hr><p></p><p>two</p>'],
  ['editor.list.toggle', { type: 'ordered' }, '<p>one</p>', '<ol><li><p>one</p></li></ol>'],
  ['editor.list.toggle', { type: 'bullet' }, '<pre>one\ntwo</pre>', '<ul><li><p>one<br>two</p></li></ul>'],
  ['editor.align.set', { align: 'center' }, '<p>one</p>', '<p style="text-align: center">one</p>'],
  ['editor.indent.adjust', { delta: 1 }, '<p>one</p>', '<p data-indent="1">one</p>'],
  ['editor.indent.adjust', { delta: -1 }, LIST, '<p>one</p><ul><li><p>two</p></li></ul>'],
  ['editor.text.bold', {}, '<p>one</p>', '<p><strong>one</strong></p>'],
  ['editor.text.color', { color: '#ff0000' }, '<p>one</p>', '<p><span style="color: #ff0000">one</span></p>'],
])('"%s" %o turns %s into %s, and one undo turns it back', (command, payload, before, after) => {
  const memo = open(before)
  press(command, payload)
  expect(html(memo)).toBe(html(openMemo(after)))
  press('editor.history.undo')
  expect(html(memo)).toBe(html(openMemo(before)))
})

test.each([
  ['editor.list.toggle', { type: 'bullet' }, 'li'],
  ['editor.block.quote', {}, 'blockquote'],
  ['editor.block.code', {}, 'pre'],
])('"%s" changes every selected cell of a table, and back', (command, payload, element) => {
  const memo = open(`<table><tr><td><p>one</p></td><td><p>two</p></td><td><p>three</p></td></tr></table>`)
  press(command, payload)
  const cells: number[] = []
  memo.state.doc.descendants(({ type }, position) => void (type.name === 'tableCell' && cells.push(position)))
  memo.commands.setCellSelection({ anchorCell: cells[0], headCell: cells[2] })
  const changed = () => [...memo.view.dom.querySelectorAll(`td ${element}`)].map(each => each.textContent)
  press(command, payload)
  expect(changed()).toEqual(['one', 'two', 'three'])
  press(command, payload)
  expect(changed()).toEqual([])
})

const row = (...cells: string[]) =>
  `<table><tr>${cells.map(cell => `<td>${cell}</td>`).join('')}</tr></table>`

test.each([
  ['editor.list.toggle', { type: 'bullet' }, (line: string) => `<ul><li><p>${line}</p></li></ul>`],
  ['editor.block.quote', {}, (line: string) => `<blockquote><p>${line}</p></blockquote>`],
  ['editor.block.code', {}, (line: string) => `<pre>${line}</pre>`],
])(
  '"%s" changes text that a finger selected from one cell into the next, and back',
  (command, payload, as) => {
    const before = row('<p>one</p>', '<p>two</p>', '<p>three</p>')
    const memo = open(before)
    memo.commands.setTextSelection({ from: 5, to: 13 })
    press(command, payload)
    expect(html(memo)).toBe(html(openMemo(row(as('one'), as('two'), '<p>three</p>'))))
    press(command, payload)
    expect(html(memo)).toBe(html(openMemo(before)))
  },
)

test('a list and the line below it in a cell become tasks, and no word is lost', () => {
  const memo = open(row('<ul><li><p>one</p></li></ul><p>two</p>'))
  memo.commands.setCellSelection({ anchorCell: 2 })
  press('editor.list.toggle', { type: 'taskList' })
  const tasks = [...memo.view.dom.querySelectorAll('td [data-type=taskList] p')]
  expect(tasks.map(task => task.textContent)).toEqual(['one', 'two'])
})

test.each([
  ['editor.text.bold', {}, 'strong'],
  ['editor.text.color', { color: 'red' }, 'span'],
])('"%s" changes the selected row of a table, and not where the caret was', (command, payload, tag) => {
  const memo = open('<p>top</p><table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>')
  ensureBlockIds(memo)
  selectLines(memo, { tablePos: 5, orientation: 'row', indices: [1] })
  press(command, payload)
  const changed = [...memo.view.dom.querySelectorAll(`td ${tag}`)].map(text => text.textContent)
  expect(changed).toEqual(['c', 'd'])
  press('editor.history.undo')
  expect(memo.view.dom.querySelector(`td ${tag}`)).toBeNull()
})

test.each<[command: string, payload: object, changed: string]>([
  ['editor.block.heading', { level: 1 }, 'heading'],
  ['editor.block.heading', { level: 0 }, 'paragraph'],
  ['editor.list.toggle', { type: 'taskList' }, 'taskList'],
  ['editor.block.quote', {}, 'blockquote'],
  ['editor.block.code', {}, 'codeBlock'],
])('"%s" %j changes all cells of selected columns, with one undo', (command, payload, changed) => {
  const row = '<tr><td><ul><li><p>a</p></li></ul></td><td>1</td><td>x</td><td>y</td></tr>'
  const memo = open(`<table>${row}${row}</table><p></p>`)
  ensureBlockIds(memo)
  const before = html(memo)
  const lines = { tablePos: 0, orientation: 'column' as const, indices: [0, 1, 3] }
  selectLines(memo, lines)
  press(command, payload)
  const types = () =>
    memo.state.doc.firstChild!.children.map(row => row.children.map(cell => cell.firstChild!.type.name))
  const cells = [changed, changed, 'paragraph', changed]
  expect(types()).toEqual([cells, cells])
  expect(selectedLines(memo.state)).toEqual(lines)
  press('editor.history.undo')
  expect(html(memo)).toBe(before)
})

test('the host indents all cells of a selected row', () => {
  const memo = open('<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>')
  ensureBlockIds(memo)
  selectLines(memo, { tablePos: 0, orientation: 'row', indices: [1] })
  press('editor.indent.adjust', { delta: 1 })
  expect([...memo.view.dom.querySelectorAll('td [data-indent]')].map(line => line.textContent)).toEqual([
    'c',
    'd',
  ])
})

test('the host aligns a selected column of a table as a whole', () => {
  const memo = open('<table><tr><td>a</td><td>1</td></tr><tr><td>b</td><td>2</td></tr></table><p></p>')
  ensureBlockIds(memo)
  selectLines(memo, { tablePos: 0, orientation: 'column', indices: [1] })
  press('editor.align.set', { align: 'right' })
  const sides = () =>
    [...memo.view.dom.querySelectorAll<HTMLElement>('td p')].map(line => line.style.textAlign)
  const [side] = sides()
  expect(sides()).toEqual([side, 'right', side, 'right'])
  press('editor.history.undo')
  expect(sides()).toEqual([side, side, side, side])
})

const SMALL_TABLE = '<table><tr><td><p>x</p></td></tr></table>'

test.each<[command: string, payload: object, before: string, after: string]>([
  [
    'editor.list.toggle',
    { type: 'bullet' },
    '<p>a</p><h2>b</h2><blockquote><p>c</p></blockquote><ol><li><p>d</p></li></ol>',
    '<ul><li><p>a</p></li><li><p>b</p></li><li><p>c</p></li><li><p>d</p></li></ul>',
  ],
  [
    'editor.list.toggle',
    { type: 'bullet' },
    `<p>a</p><p>b</p>${SMALL_TABLE}<p>c</p><hr>`,
    `<ul><li><p>a</p></li><li><p>b</p></li></ul>${SMALL_TABLE}<ul><li><p>c</p></li></ul><hr>`,
  ],
  [
    'editor.block.code',
    {},
    `<hr><p>a</p>${SMALL_TABLE}<p>c</p><hr>`,
    `<hr><pre>a</pre>${SMALL_TABLE}<pre>c</pre><hr>`,
  ],
])('"%s" %o takes every selected line, and nothing else', (command, payload, before, after) => {
  const memo = open(before)
  memo.commands.selectAll()
  press(command, payload)
  expect(html(memo)).toBe(html(openMemo(after)))
  press(command, payload)
  expect(html(memo)).not.toMatch(/<(ul|pre)/)
})

test.each([
  ['<ul><li><p>two</p></li></ul>', '<p></p>'],
  [SMALL_TABLE, ''],
  ['<hr>', ''],
])('below a new divider, writing goes on above %s', (next, line) => {
  const memo = open(`<p>one</p>${next}<p>end</p>`)
  memo.commands.setTextSelection(4)
  press('editor.block.horizontalRule')
  const { doc, selection } = memo.state
  expect(selection.empty).toBe(true)
  expect(doc.textBetween(0, selection.from)).toBe('one')
  expect(html(memo)).toBe(html(openMemo(`<p>one</p><hr>${line}${next}<p>end</p>`)))
})

test.each(['editor.block.horizontalRule', 'editor.insert.table'])('"%s" replaces nothing', command => {
  const content = '<p>one</p><hr>'
  const memo = open(content)
  for (const select of [() => memo.commands.selectAll(), () => memo.commands.setNodeSelection(5)]) {
    select()
    press(command)
    expect(html(memo).startsWith('<p>one</p><hr>')).toBe(true)
    expect(memo.state.doc.childCount).toBeGreaterThan(2)
    press('editor.history.undo')
    expect(html(memo)).toBe(html(openMemo(content)))
  }
})

test.each<[why: string, command: string, payload: object, content: string, isEditable: boolean]>([
  ['a table has no place in a table', 'editor.insert.table', {}, TABLE, true],
  ['a database has no place in a table', 'editor.block.database', {}, TABLE, true],
  ['this is no colour', 'editor.text.color', { color: 'url(x)' }, '<p>one</p>', true],
  ['there is no such level', 'editor.block.heading', { level: 9 }, '<p>one</p>', true],
  ['the memo is read-only', 'editor.text.bold', {}, '<p>one</p>', false],
])('nothing happens where %s', (_why, command, payload, content, isEditable) => {
  const memo = open(content)
  memo.setEditable(isEditable)
  press(command, payload)
  expect(html(memo)).toBe(html(openMemo(content)))
})

test('every command that is registered arrives from the native app', () => {
  const ofFeatures = registeredFeatures().flatMap(({ hostCommands }) => Object.keys(hostCommands ?? {}))
  const lost = [...Object.keys(COMMANDS), ...ofFeatures].filter(
    id => !getEventTypeByCommandId(id)?.startsWith('toolbar.command.'),
  )
  expect(lost).toEqual([])
})

test('undo and redo change the caption that is being written, and not the text', async () => {
  const memo = open('<p>one</p>')
  memo.commands.insertContentAt(5, { type: 'image', attrs: { src: 'data:,', desc: 'The mill' } })
  memo.commands.focus(4)
  await userEvent.keyboard(' day')
  const caption = memo.view.dom.querySelector('textarea')!
  caption.focus()
  press('editor.history.undo')
  await new Promise(requestAnimationFrame)
  expect(memo.state.doc.firstChild!.textContent).toBe('one day')
  expect(caption.matches(':focus')).toBe(true)
  await userEvent.keyboard('{End}s')
  press('editor.history.undo')
  expect(caption.value).toBe('The mill')
  press('editor.history.redo')
  expect(caption.value).toBe('The mills')
  expect(caption.matches(':focus')).toBe(true)
  expect(memo.state.doc.child(1).attrs.desc).toBe('The mill')
})

function openBeside(extensions: Extensions, content: string): Editor {
  const element = document.body.appendChild(document.createElement('div'))
  return new Editor({ element, extensions, content })
}

test('undo in the notes of a meeting takes no more than what was written there', async () => {
  open('<p>one</p>')
  const notes = openBeside(MeetingNoteExtensionKit(), '<p>The lift is ours.</p>')
  notes.commands.focus(5)
  await userEvent.keyboard('new ')
  expect(notes.getText()).toBe('The new lift is ours.')
  for (let presses = 0; presses < 2; presses++) {
    press('editor.history.undo')
    await new Promise(requestAnimationFrame)
    expect(notes.getText()).toBe('The lift is ours.')
  }
})

test('lists and bold change the notes that are being written, and the next letters stay there', async () => {
  const memo = open('<p>one</p>')
  const notes = openBeside(MeetingNoteExtensionKit(), '<p>The lift</p>')
  notes.commands.setTextSelection(9)
  notes.view.focus()
  press('editor.list.toggle', { type: 'bulletList' })
  press('editor.text.bold')
  await userEvent.keyboard('s')
  expect(html(notes)).toBe('<ul><li><p>The lift<strong>s</strong></p></li></ul>')
  expect(html(memo)).toBe('<p>one</p>')
})

test('what a comment can’t have changes neither the comment that is being written nor the memo', () => {
  const memo = open('<p>one</p>')
  const comment = openBeside(CommentExtensionKit(), '<p>Who?</p>')
  comment.commands.selectAll()
  comment.view.focus()
  press('editor.align.set', { align: 'right' })
  press('editor.indent.adjust', { delta: 1 })
  press('editor.text.color', { color: 'red' })
  press('editor.text.highlight', { color: 'red' })
  press('editor.insert.date', { timestamp: Date.UTC(2026, 0, 5) })
  expect([html(memo), html(comment)]).toEqual(['<p>one</p>', '<p>Who?</p>'])
})

test.each<[command: string, payload: object, written: string]>([
  ['editor.insert.mention', { id: 'mei', label: 'Mei' }, 'paragraph("Who", mention, " ?")'],
  ['editor.insert.table', {}, 'paragraph("Who"), table(tableRow(tableHeader(paragraph("?"))'],
  ['editor.block.horizontalRule', {}, 'paragraph("Who"), horizontalRule, paragraph("?")'],
])('"%s" inserts into the comment that is being written', async (command, payload, written) => {
  const memo = open('<p>one</p>')
  const comment = openBeside(CommentExtensionKit(), '<p>Who</p>')
  comment.commands.setTextSelection(4)
  comment.view.focus()
  press(command, payload)
  await userEvent.keyboard('?')
  expect(comment.state.doc.toString().replace('\u00a0', ' ')).toContain(written)
  expect(html(memo)).toBe('<p>one</p>')
})
