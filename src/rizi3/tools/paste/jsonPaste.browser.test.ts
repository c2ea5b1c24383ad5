import type { Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { samples } from '../../../../devhost/content/samples.ts'
import { writeCodeDiagramSidecar } from '../../blocks/diagrams/source/sidecar.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { pasteInto } from './testing/pasteInto.ts'

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => {
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

const json = (content: unknown) => ({ 'text/json': JSON.stringify(content), 'text/plain': 'plain' })
const paragraph = (text: string, marks?: unknown) => ({
  type: 'paragraph',
  attrs: { id: 'same' },
  content: [{ type: 'text', text, marks }],
})
const table = {
  type: 'table',
  content: [{ type: 'tableRow', content: [{ type: 'tableCell', content: [paragraph('cell')] }] }],
}

function copyFrom({ view }: Editor) {
  const clipboardData = new DataTransfer()
  view.dom.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }))
  return Object.fromEntries(clipboardData.types.map(type => [type, clipboardData.getData(type)]))
}

test('the blocks of another memo arrive as they are, with new ids', () => {
  const source = openMemo()
  const content = samples
    .flatMap(sample => sample.content)
    // The server copies databases, and a card of a meeting becomes another one.
    .filter(block => !/gridTable|aiMeetingNote/.test(JSON.stringify(block)))
  source.commands.setContent({ type: 'doc', content: content as never })
  source.commands.selectAll()
  const target = openMemo()
  pasteInto(target, copyFrom(source))
  const withoutIds = ({ state }: Editor) =>
    JSON.parse(JSON.stringify(state.doc, (key, value) => (key === 'id' ? undefined : value))).content
  expect(withoutIds(target)).toEqual(withoutIds(source))
  expect(target.state.doc.firstChild!.attrs.id).not.toBe(source.state.doc.firstChild!.attrs.id)
})

test('a diagram brings the source that it keeps beside the document', () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [source] = editors
  source.commands.setContent([
    { type: 'codeDiagram', attrs: { id: 'diagram', src: 'old' } },
    { type: 'paragraph' },
  ])
  writeCodeDiagramSidecar(copies[0], 'diagram', { src: 'new', languageType: 'mermaid', lastEditTime: 1 })
  source.commands.selectAll()
  const target = openMemo()
  pasteInto(target, copyFrom(source))
  expect(target.state.doc.firstChild!.attrs.src).toBe('new')
})

test('a document replaces the whole memo and keeps its ids, any other block is inserted', () => {
  const memo = openMemo('<p>one</p><p>two</p>')
  memo.commands.setTextSelection(4)
  pasteInto(memo, json({ type: 'horizontalRule' }))
  expect(memo.state.doc.toString()).toBe('doc(paragraph("one"), horizontalRule, paragraph, paragraph("two"))')
  pasteInto(memo, json({ type: 'doc', content: [paragraph('new')] }))
  expect(memo.getJSON().content).toMatchObject([{ attrs: { id: 'same' }, content: [{ text: 'new' }] }])
})

test('tables never nest, and code gets the plain text', () => {
  const memo = openMemo('<table><tr><td><p>a</p></td></tr></table><pre><code>code</code></pre>')
  memo.commands.setTextSelection(5)
  pasteInto(memo, json({ content: [paragraph('before'), table] }))
  expect(memo.state.doc.firstChild!.toString()).not.toMatch(/table\(.*table\(/)
  expect(memo.getText()).toContain('cell')
  memo.commands.setTextSelection(memo.state.doc.content.size - 3)
  pasteInto(memo, json({ content: [paragraph('rich')] }))
  expect(memo.getText()).toContain('codeplain')
})

test.each([
  ['a number', 5],
  ['an unknown block', { content: [{ type: 'script' }] }],
  ['blocks in the wrong place', { content: [{ type: 'table', content: [paragraph('x')] }] }],
  ['a slice without content', { openStart: 3 }],
  ['a slice that is open too deep', { content: [paragraph('x')], openStart: 9, openEnd: 9 }],
])('%s falls back to the plain text', (_name, content) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const memo = openMemo()
  pasteInto(memo, json(content))
  memo.state.doc.check()
  expect(memo.getText()).toBe('plain')
})

test('a link that would run something is text', () => {
  const memo = openMemo()
  pasteInto(
    memo,
    json({ content: [paragraph('x', [{ type: 'link', attrs: { href: 'javascript:run()' } }])] }),
  )
  expect(memo.state.doc.toString()).toBe('doc(paragraph("x"))')
})
