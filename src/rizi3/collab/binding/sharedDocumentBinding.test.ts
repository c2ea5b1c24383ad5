import { getSchema } from '@tiptap/core'
import { TableKit } from '@tiptap/extension-table'
import type { Node } from '@tiptap/pm/model'
import StarterKit from '@tiptap/starter-kit'
import { afterEach, expect, test } from 'vitest'
import * as Y from 'yjs'
import { appendContent } from '../../../../devhost/services/collaboration/content.ts'
import { bytesToBase64 } from '../../../common/base64.ts'
import type { ContentNode } from '../../editing/content/sample.ts'
import { createHeadlessEditor, type HeadlessEditor } from '../../testing/headlessEditor.ts'
import { mergePublishedRecordingSnapshot } from '../connection/publishedRecording.ts'
import { onUnknownType } from './newerContent.ts'
import { bindingPlugins } from './sharedDocumentBinding.ts'
import { undoManagerOf } from './undoManager.ts'

const schema = getSchema([StarterKit, TableKit])
const text = (value: string, ...marks: NonNullable<ContentNode['marks']>): ContentNode => ({
  type: 'text',
  text: value,
  marks,
})
const p = (...content: ContentNode[]): ContentNode => ({ type: 'paragraph', content })

let opened: HeadlessEditor[] = []
afterEach(() => {
  for (const editor of opened) editor.destroy()
  opened = []
})

function open(yDoc: Y.Doc) {
  const editor = createHeadlessEditor(schema, bindingPlugins(yDoc, schema))
  opened.push(editor)
  return editor
}

function memoWith(...content: ContentNode[]) {
  const yDoc = new Y.Doc()
  appendContent(yDoc, content)
  return yDoc
}

function copyOf(yDoc: Y.Doc) {
  const copy = new Y.Doc()
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(yDoc))
  return copy
}

function exchange(...documents: Y.Doc[]) {
  for (const to of documents) {
    for (const from of documents) Y.applyUpdate(to, Y.encodeStateAsUpdate(from, Y.encodeStateVector(to)))
  }
}

const xmlOf = (yDoc: Y.Doc) => yDoc.getXmlFragment('default').toString()

test.each<[string, ContentNode, { name: string; kind: string }, string]>([
  ['a block', { type: 'hologram', content: [p(text('lost?'))] }, { name: 'hologram', kind: 'node' }, 'seen'],
  ['a mark', p(text('glow', { type: 'neon' })), { name: 'neon', kind: 'mark' }, 'seen'],
  [
    'a block inside a quote that needs it',
    { type: 'blockquote', content: [{ type: 'hologram' }] },
    { name: 'hologram', kind: 'node' },
    'seen',
  ],
])('%s of a newer build stays in the memo, and nothing is written back', (_what, newer, told, shown) => {
  const yDoc = memoWith(p(text('seen')))
  const reports: unknown[] = []
  onUnknownType(yDoc, info => reports.push(info))
  const editor = open(yDoc)
  const other = copyOf(yDoc)
  appendContent(other, [newer])
  exchange(yDoc, other)

  expect(reports).toEqual([told])
  expect(editor.state.doc.textContent).toBe(shown)
  const before = xmlOf(yDoc)
  editor.dispatch(editor.state.tr.insertText('typed', 1))
  expect(xmlOf(yDoc)).toBe(before)
  expect(open(yDoc).state.doc.textContent).toBe(shown)
})

test('what a newer build wrote into a published meeting stays in the memo', () => {
  const yDoc = memoWith(p(text('seen')))
  const reports: unknown[] = []
  onUnknownType(yDoc, info => reports.push(info))
  const editor = open(yDoc)
  const published = copyOf(yDoc)
  appendContent(published, [{ type: 'hologram', content: [p(text('lost?'))] }])
  mergePublishedRecordingSnapshot(yDoc, bytesToBase64(Y.encodeStateAsUpdate(published)), null)
  expect(reports).toEqual([{ name: 'hologram', kind: 'node' }])
  expect(editor.state.doc.textContent).toBe('seen')
  expect(xmlOf(yDoc)).toBe(xmlOf(published))
})

test('attributes of a newer build survive edits and moves of their block and their text', () => {
  const newer = {
    ...p(text('one', { type: 'link', attrs: { href: 'a', trust: 3 } })),
    attrs: { mood: { calm: 1 } },
  }
  const yDoc = memoWith(newer, p(text('two', { type: 'link', attrs: { href: 'b' } })))
  const editor = open(yDoc)

  editor.dispatch(editor.state.tr.insertText('!', 2))
  const first = editor.state.doc.child(0)
  editor.dispatch(editor.state.tr.delete(0, first.nodeSize))
  editor.dispatch(editor.state.tr.insert(editor.state.doc.content.size, first))
  editor.dispatch(editor.state.tr.insertText('?', 2))

  const [two, one] = yDoc.getXmlFragment('default').toArray() as Y.XmlElement[]
  expect(one.getAttributes()).toEqual({ mood: { calm: 1 } })
  expect((one.get(0) as Y.XmlText).toDelta()[0].attributes.link).toMatchObject({ href: 'a', trust: 3 })
  expect((two.get(0) as Y.XmlText).toDelta()[0].attributes.link).not.toHaveProperty('trust')
})

test('a table cell that two people emptied together stays, with one empty line', () => {
  const cell = (...content: ContentNode[]): ContentNode => ({ type: 'tableCell', content })
  const row = { type: 'tableRow', content: [cell(p(text('a')), p(text('b'))), cell(p(text('next')))] }
  const documents = [memoWith({ type: 'table', content: [row] }, p())]
  documents.push(copyOf(documents[0]), copyOf(documents[0]))
  const editors = documents.map(open)

  const deleteLine = (editor: HeadlessEditor, line: string) =>
    editor.state.doc.descendants((node, position) => {
      if (node.type.name === 'paragraph' && node.textContent === line)
        editor.dispatch(editor.state.tr.delete(position, position + node.nodeSize))
    })
  deleteLine(editors[0], 'a')
  deleteLine(editors[1], 'b')
  exchange(...documents)
  exchange(...documents)

  for (const editor of editors) {
    const cells = editor.state.doc.child(0).child(0)
    expect(cells.content.content.map((each: Node) => [each.childCount, each.textContent])).toEqual([
      [1, ''],
      [1, 'next'],
    ])
  }
  expect(new Set(documents.map(xmlOf)).size).toBe(1)
})

test('what arrives while the editor is made read-only stays in the memo', () => {
  const yDoc = new Y.Doc()
  const editor = open(yDoc)
  // As the guard's setEditable does: a view update before the editor has rendered the change.
  onUnknownType(yDoc, () => editor.dispatch(editor.state.tr))
  const server = memoWith(
    { ...p(text('one')), attrs: { weather: 'calm' } },
    { type: 'hologram' },
    p(text('two')),
  )
  exchange(yDoc, server)
  expect(xmlOf(yDoc)).toBe(xmlOf(server))
  expect(xmlOf(yDoc)).toContain('one')
  expect(editor.state.doc.textContent).toBe('onetwo')
})

test('an emoji that was replaced by a similar one comes back whole', () => {
  const yDoc = memoWith(p(text('a😀b')))
  const editor = open(yDoc)
  editor.dispatch(editor.state.tr.insertText('😁', 2, 4))
  expect(xmlOf(copyOf(yDoc))).toBe('<paragraph>a😁b</paragraph>')
  undoManagerOf(yDoc).undo()
  expect(editor.state.doc.textContent).toBe('a😀b')
})

test('the undo history outlives the editor', () => {
  const yDoc = memoWith(p(text('kept')))
  const first = open(yDoc)
  first.dispatch(first.state.tr.insertText('typed ', 1))
  first.destroy()
  const second = open(yDoc)
  undoManagerOf(yDoc).undo()
  expect(second.state.doc.textContent).toBe('kept')
  second.dispatch(second.state.tr.insertText('more ', 1))
  undoManagerOf(yDoc).undo()
  expect(second.state.doc.textContent).toBe('kept')
})

test('a new memo is the same again when all of it was undone and redone', () => {
  const yDoc = new Y.Doc()
  const editor = open(yDoc)
  const history = undoManagerOf(yDoc)
  editor.dispatch(editor.state.tr.insertText('one', 1))
  history.stopCapturing()
  editor.dispatch(editor.state.tr.split(4))
  const written = xmlOf(yDoc)
  while (history.undoStack.length) history.undo()
  // A click.
  editor.dispatch(editor.state.tr)
  expect(editor.state.doc.toString()).toBe('doc(paragraph)')
  while (history.redoStack.length) history.redo()
  expect(xmlOf(yDoc)).toBe(written)
})
