import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { rebuildAnchorFromParts, resolveAnchorRanges, splitAnchorIntoParts } from './anchorParts.ts'
import { getAnchorQuote, getRangeTexts } from './anchorText.ts'
import { type CommentAnchor, createCommentAnchor } from './commentAnchor.ts'
import { formatCommentTime } from './formatCommentTime.ts'
import { createSelectionCommentAnchor } from './selectionAnchor.ts'

beforeEach(() => void vi.useFakeTimers())

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const open = (content: string) => openSharedMemo(1, content).editors[0]

/** An anchor over the text, as a person comments on it. */
function comment(editor: Editor, text: string): CommentAnchor {
  const { doc } = editor.state
  const at = doc.textBetween(0, doc.content.size, '\n', '\n')
  const place = (index: number) => {
    let position = 0
    while (doc.textBetween(0, position, '\n', '\n').length < index) position++
    return position
  }
  const start = at.indexOf(text)
  return createCommentAnchor(editor, place(start + 1) - 1, place(start + text.length))!
}

test.each<[string, (transaction: Transaction) => Transaction, string, string]>([
  ['do not take in what is typed before them', tr => tr.insertText('x', 5), 'one', 'two'],
  ['do not take in what is typed behind them', tr => tr.insertText('x', 4), 'one', 'two'],
  ['do not take in the next line when it is joined', tr => tr.join(9), 'one', 'two'],
])('comments on the first and the last word of a line %s', (_what, edit, ...quotes) => {
  const editor = open('<p>one two</p><p>three</p>')
  const anchors = [comment(editor, 'one'), comment(editor, 'two')]
  editor.view.dispatch(edit(editor.state.tr))
  expect(anchors.map(anchor => getAnchorQuote(editor, anchor))).toEqual(quotes)
})

const CARDS = '<p>one</p><hr data-id="line"><p>two</p><pre data-id="code"><code>three</code></pre>'

test('a comment holds whole blocks by their id, and text between them as text', () => {
  const editor = open(CARDS)
  const { doc } = editor.state
  const plain = createCommentAnchor(editor, 1, 4)!
  expect(splitAnchorIntoParts(editor, plain, 1, 4)).toBe(plain)

  const whole = createCommentAnchor(editor, 2, doc.content.size)!
  const parted = splitAnchorIntoParts(editor, whole, 2, doc.content.size, { moduleEntry: true })
  expect(parted.parts!.map(part => part.card)).toEqual([
    undefined,
    { type: 'horizontalRule', id: 'line' },
    undefined,
    { type: 'codeBlock', id: 'code' },
  ])
  const [, line] = parted.parts!
  expect(line.to).toEqual({ ...line.from, assoc: -1 })
  expect(getAnchorQuote(editor, parted)).toBe('ne two three')

  const [, , , code] = parted.parts!
  const onCode = { ...rebuildAnchorFromParts(editor, whole, [code]), entry: 'module' }
  expect(getAnchorQuote(editor, onCode)).toBe('[Code]')

  const other = editor.schema.nodes.horizontalRule.create({ id: 'other' })
  editor.view.dispatch(editor.state.tr.replaceWith(5, 6, other))
  expect(resolveAnchorRanges(editor, parted)).toHaveLength(3)
})

test('a comment on selected cells belongs to each of them, and to none between them', () => {
  const editor = open('<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>')
  for (const [anchorCell, headCell] of [
    [2, 14],
    [14, 2],
  ]) {
    editor.commands.setCellSelection({ anchorCell, headCell })
    expect(getAnchorQuote(editor, createSelectionCommentAnchor(editor)!)).toBe('a c')
  }
})

test('a block that comes into commented text is cut out of it', () => {
  const editor = open(CARDS)
  const anchor = splitAnchorIntoParts(editor, createCommentAnchor(editor, 1, 10)!, 1, 10)
  const rule = editor.schema.nodes.horizontalRule.create({ id: 'new' })
  editor.view.dispatch(editor.state.tr.split(2).insert(3, rule))
  expect(resolveAnchorRanges(editor, anchor).filter(({ from, to }) => from <= 3 && to > 3)).toEqual([])
})

test('a block of a newer build hides no comment behind it', () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p><p>two three</p>')
  const [editor] = editors
  const anchor = comment(editor, 'three')
  const newer = new Y.Doc()
  Y.applyUpdate(newer, Y.encodeStateAsUpdate(copies[0]))
  const block = new Y.XmlElement('hologram')
  block.insert(0, [new Y.XmlText('what is this?')])
  newer.getXmlFragment('default').insert(1, [block])
  Y.applyUpdate(copies[0], Y.encodeStateAsUpdate(newer), 'other')

  expect(editor.getText({ blockSeparator: '|' })).toBe('one|two three')
  expect(getAnchorQuote(editor, anchor)).toBe('three')
  expect(getAnchorQuote(editor, comment(editor, 'two'))).toBe('two')
})

test('what lies outside the memo gets no anchor, and a damaged anchor covers nothing', () => {
  const editor = open('<p>one</p>')
  expect([createCommentAnchor(editor, 1, 99), createCommentAnchor(editor, -1, 2)]).toEqual([null, null])
  const whole = comment(editor, 'one')
  const beforeAll = { ...whole.from, item: { ...whole.from.item, clock: -1 } }
  for (const damaged of [{ ...whole, from: beforeAll }, { to: whole.to }, { ...whole, parts: [null, {}] }])
    expect(resolveAnchorRanges(editor, damaged as CommentAnchor)).toEqual([])
})

test('the text of a range, with and without what only stands for something', () => {
  const editor = open('<p>one<br>two</p><p>three</p>')
  const { doc } = editor.state
  const text = 'one\ntwo three'
  expect(getRangeTexts(doc, 0, doc.content.size)).toEqual({ text, plainText: text })
  expect(getRangeTexts(doc, 4, 4)).toEqual({ text: '', plainText: '' })
})

test.each([
  ['2026-03-10T11:55:01', 'Just now'],
  ['2026-03-10T13:00', 'Just now'],
  ['2026-03-10T11:01', '59 minutes ago'],
  ['2026-03-10T08:05', '08:05'],
  ['2026-03-09T08:05', 'Yesterday'],
  ['2026-01-02T08:05', '01-02 08:05'],
  ['2025-12-31T08:05', '2025-12-31 08:05'],
])('at noon, a comment of %s shows "%s"', (time, label) => {
  vi.setSystemTime(new Date('2026-03-10T12:00'))
  expect(formatCommentTime(new Date(time))).toBe(label)
})
