import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { pasteInto } from './testing/pasteInto.ts'

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => document.body.replaceChildren())

/** One line of two letters in every kind of place. */
const MEMO = `<p>aa</p><ul><li><p>bb</p><ul><li><p>cc</p></li><li><p>dd</p></li></ul></li></ul>
<table><tr><td><ul><li><p>ee</p></li></ul></td></tr></table><p>ff</p>
<div data-type="columns"><div data-type="column"><ul><li><p>gg</p></li></ul></div>
<div data-type="column"><table><tr><td><p>hh</p></td></tr></table><blockquote><p>ii</p></blockquote></div></div>`

/** Amid the line with these letters. */
function amid({ state }: Editor, letters: string): number {
  let found = 0
  state.doc.descendants((node, position) => {
    if (node.text === letters) found = position + 1
  })
  return found
}

function copyAndPaste(memo: Editor, from: string, to: string, target: string) {
  const { view, state } = memo
  const slice = TextSelection.create(state.doc, amid(memo, from), amid(memo, to)).content()
  const caret = amid(memo, target)
  memo.commands.setTextSelection(caret)
  const before = state.doc.textBetween(0, caret)
  const after = state.doc.textBetween(caret, state.doc.content.size)
  pasteInto(memo, { 'text/json': JSON.stringify(slice) })
  const { doc } = view.state
  view.updateState(state)
  const copied = slice.content.textBetween(0, slice.content.size)
  return { doc, expected: before + copied + after }
}

const places = ['aa', 'bb', 'cc', 'dd', 'ee', 'ff', 'gg', 'hh', 'ii']

test('text from any place to any other can be pasted everywhere', () => {
  const memo = openMemo(MEMO)
  for (const from of places)
    for (const to of places.slice(places.indexOf(from) + 1))
      for (const target of places) {
        const { doc, expected } = copyAndPaste(memo, from, to, target)
        doc.check()
        expect(doc.textContent, `${from} to ${to}, into ${target}`).toBe(expected)
        expect(nestedGrids(doc), `${from} to ${to}, into ${target}`).toEqual([])
      }
})

function nestedGrids(doc: Node): string[] {
  const nested: string[] = []
  doc.descendants(({ type }, position) => {
    const $position = doc.resolve(position)
    const isWithin = (depth: number) => $position.node(depth).type === type
    const isGrid = ['table', 'columns'].includes(type.name)
    if (isGrid && Array.from({ length: $position.depth }, (_, at) => at + 1).some(isWithin))
      nested.push(type.name)
  })
  return nested
}

test.each([
  [
    'gg',
    'ii',
    'the rest of the line stays below pasted columns',
    /^doc\(p\("a"\), columns\(.*\), p\("a"\), bullet/,
  ],
  [
    'aa',
    'ee',
    'the rest of the line stays below a pasted table',
    /^doc\(p\("aa"\), bul.*table\([^"]*"e"\)+, p\("a"\)/,
  ],
])('text from %s to %s: %s', (from, to, _name, expected) => {
  const { doc } = copyAndPaste(openMemo(MEMO), from, to, 'aa')
  expect(doc.toString().replaceAll('paragraph', 'p')).toMatch(expected)
})

test.each(['codeDiagram', 'gridTable', 'aiMeetingNote'])(
  'a quote that only holds a %s leaves it out in a cell',
  type => {
    const memo = openMemo('<table><tr><td><p>a</p></td></tr></table>')
    const quote = { type: 'blockquote', content: [{ type }] }
    const content = [quote, { type: 'paragraph', content: [{ type: 'text', text: 'b' }] }]
    memo.commands.setTextSelection(5)
    pasteInto(memo, { 'text/json': JSON.stringify({ content, openStart: 0, openEnd: 0 }) })
    memo.state.doc.check()
    expect(memo.state.doc.firstChild!.toString()).toContain('blockquote(paragraph), paragraph("b")')
  },
)

test.each([
  ['a table', '<table><tr><td>1</td></tr></table>'],
  ['cells of a memo', '<table data-pm-slice="1 1 -2 []"><tr><td><p>1</p></td></tr></table>'],
])('who pastes %s into an empty line goes on typing below it', (_what, html) => {
  const memo = openMemo('<p>a</p><p></p><p>b</p>')
  memo.commands.setTextSelection(4)
  pasteInto(memo, { 'text/html': html, 'text/plain': '1' })
  memo.commands.insertContent('typed')
  expect(memo.state.doc.children.map(({ textContent }) => textContent)).toEqual(['a', '1', 'typed', 'b'])
})
