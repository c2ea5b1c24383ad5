import type { Editor } from '@tiptap/core'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { loadMarkdown } from '../../editing/content/contentAs.ts'
import { recordLocalId } from '../../editing/yjs/sharedDocument.ts'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { OnToolbarBlockCommand } from './commands.ts'
import { listenForQuestions } from './questions.ts'
import { offerSelfTests } from './selfTests.ts'

const host = openTestContainer({ _name: 'memo' })
let ends: (() => void)[] = []

beforeAll(loadMarkdown)

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useEditorStore.setState(createInitialEditorState())
  updateHostProps({})
  ends = [listenForQuestions(), OnToolbarBlockCommand()]
})

afterEach(() => {
  for (const end of ends) end()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

const MEMO =
  '<h1 data-id="plan">Plan</h1><p>one <strong>two</strong></p><hr data-id="line"><h2 data-id="next">Next</h2>'

function open(): Editor {
  const { editors, copies } = openSharedMemo(1, MEMO)
  recordLocalId(copies[0], 'local')
  useEditorStore.setState({ editor: editors[0], yDoc: copies[0] })
  return editors[0]
}

/** Asks as a host does, and fails unless exactly one reply comes. */
function ask(name: string, fields = {}) {
  host.emitted.length = 0
  host.send(`${name}.request`, { requestId: 'r', ...fields })
  expect(host.emitted.map(({ event }) => event)).toEqual([`${name}.response`])
  const { requestId, _source, ...reply } = host.emitted[0].payload as Record<string, unknown>
  expect(requestId).toBe('r')
  return reply
}

const QUESTIONS = [
  'editor.outline.get',
  'editor.content.get',
  'editor.ai.selection.get',
  'editor.ai.context.get',
  'editor.ai.selection.anchor.get',
]

test('every question gets one answer, also when there is no memo, no right or half a memo', () => {
  const codes = () => QUESTIONS.map(name => ask(name).errorCode ?? (ask(name).degraded ? 'degraded' : 'ok'))
  expect(codes()).toEqual(QUESTIONS.map(() => 'E_EDITOR_NOT_READY'))

  const memo = open()
  memo.setEditable(false)
  expect(codes()).toEqual(['ok', 'ok', 'ok', 'ok', 'E_EMPTY_SELECTION'])
  useEditorStore.setState({ compatBlocked: true })
  expect(codes()).toEqual(['ok', 'degraded', 'degraded', 'degraded', 'degraded'])
  updateHostProps({ enableMemoAi: false })
  expect(codes().slice(2)).toEqual(['E_PERMISSION_DENIED', 'E_PERMISSION_DENIED', 'E_PERMISSION_DENIED'])

  vi.spyOn(memo.state.doc, 'descendants').mockImplementation(() => {
    throw new Error('broken')
  })
  expect(ask('editor.outline.get')).toEqual({
    outline: [],
    errorCode: 'E_EXECUTION_FAILED',
    error: 'E_EXECUTION_FAILED: broken',
  })
  memo.destroy()
  expect(codes().slice(0, 2)).toEqual(['E_EDITOR_NOT_READY', 'E_EDITOR_NOT_READY'])
})

test('the outline holds headings in quotes, too, with the names in them', () => {
  const memo = open()
  const mention = { type: 'mention', attrs: { id: 'anna', label: 'Anna' } }
  const heading = { type: 'heading', attrs: { id: 'tasks', level: 3 }, content: [mention] }
  memo.commands.insertContentAt(memo.state.doc.content.size, { type: 'blockquote', content: [heading] })
  expect(ask('editor.outline.get').outline).toContainEqual({ id: 'tasks', level: 3, text: '@Anna' })
})

test('the host reads the outline and the memo in the form it wants', () => {
  const memo = open()
  expect(ask('editor.outline.get').outline).toEqual([
    { id: 'plan', level: 1, text: 'Plan' },
    { id: 'next', level: 2, text: 'Next' },
  ])
  ends.push(offerSelfTests(memo))
  expect(window.__memoOutline!()).toEqual(ask('editor.outline.get').outline)
  expect(ask('editor.ai.context.get')).toEqual({
    scope: 'doc',
    format: 'markdown',
    content: '# Plan\n\none **two**\n\n---\n\n## Next',
    empty: false,
  })
  memo.commands.setTextSelection({ from: 7, to: 14 })
  expect(ask('editor.ai.context.get', { scope: 'selection', format: 'html' })).toMatchObject({
    content: '<p>one <strong>two</strong></p>',
    range: { from: 7, to: 14 },
  })
  expect(ask('editor.content.get', { format: 'text', selectionOnly: true }).content).toBe('one two')

  host.emitted.length = 0
  host.send('toolbar.command.atomic', { commandId: 'editor.content.copy', payload: { selectionOnly: true } })
  expect(host.emitted).toEqual([
    {
      event: 'editor.content.copy',
      payload: {
        html: '<p>one <strong>two</strong></p>',
        text: 'one two',
        markdown: 'one **two**',
        selectionOnly: true,
        _source: 'memo',
      },
    },
  ])
})

test('the host learns what is selected, and finds it again after others have written', () => {
  const memo = open()
  expect(ask('editor.ai.selection.get')).toMatchObject({ empty: true, kind: 'text' })
  memo.commands.setNodeSelection(15)
  expect(ask('editor.ai.selection.get')).toMatchObject({ empty: false, kind: 'atom', length: 0 })
  expect(ask('editor.ai.selection.anchor.get').errorCode).toBeUndefined()

  memo.commands.insertContentAt(14, ` ${'long '.repeat(100)}`)
  memo.commands.setTextSelection({ from: 11, to: 300 })
  const snapshot = ask('editor.ai.selection.get')
  expect(snapshot).toMatchObject({ empty: false, length: 289, truncated: true, range: { from: 11, to: 300 } })
  const { anchor, localId, text } = ask('editor.ai.selection.anchor.get')
  expect({ localId, text }).toEqual({ localId: 'local', text: snapshot.preview })

  updateHostProps({ device: 'PC' })
  memo.commands.insertContentAt(0, '<p>new</p>')
  host.send('toolbar.command.atomic', { commandId: 'editor.scroll.toPosition', payload: { anchor } })
  expect(memo.view.dom.querySelector('.memo-flash')?.textContent).toMatch(/^one /)
})

test('a question whose payload has fields beside it is read from the payload', () => {
  const memo = open()
  memo.commands.setTextSelection({ from: 7, to: 14 })
  const payload = { scope: 'selection', format: 'text' }
  host.send('editor.ai.context.get.request', { payload, requestId: 'r', _sentAt: 7 })
  expect(host.emitted.at(-1)?.payload).toMatchObject({ requestId: 'r', content: 'one two' })
})

test('a host that waits for a copy hears when there is no memo to copy', () => {
  open().destroy()
  host.emitted.length = 0
  host.send('toolbar.command.atomic', { commandId: 'editor.content.copy' })
  expect(host.emitted).toMatchObject([
    { event: 'editor.content.copy', payload: { html: '', text: '', errorCode: 'E_EDITOR_NOT_READY' } },
  ])
})

test('the host keeps its clipboard when a database is not on the server yet', () => {
  const memo = open()
  memo.commands.setContent([{ type: 'gridTable', attrs: { localId: 'new' } }, { type: 'paragraph' }])
  host.emitted.length = 0
  host.send('toolbar.command.atomic', { commandId: 'editor.content.copy' })
  expect(host.emitted).toEqual([])
})

test('half a memo is never copied as if it were whole', () => {
  const memo = open()
  useEditorStore.setState({ compatBlocked: true })
  const copy = () => {
    host.send('toolbar.command.atomic', {
      commandId: 'editor.content.copy',
      payload: { selectionOnly: true },
    })
    return host.emitted.at(-1)!.payload
  }
  expect(copy()).toMatchObject({
    html: '',
    text: '',
    errorCode: 'E_DEGRADED',
    error: expect.stringMatching('E_DEGRADED'),
  })
  memo.commands.setTextSelection({ from: 7, to: 14 })
  expect(copy()).toMatchObject({ text: 'one two', selectionOnly: true })
})

test('of a table, the host reads the selected cells and no others', () => {
  const memo = open()
  const row = (...cells: string[]) => `<tr>${cells.map(cell => `<td><p>${cell}</p></td>`).join('')}</tr>`
  memo.commands.setContent(
    `<table>${row('a1', 'b1')}${row('a2', 'b2')}${row('a3', 'b3')}</table><p>after</p>`,
  )
  const cells: number[] = []
  memo.state.doc.descendants(({ type }, position) => void (type.name === 'tableCell' && cells.push(position)))
  memo.commands.setCellSelection({ anchorCell: cells[3], headCell: cells[1] })

  expect(ask('editor.ai.selection.get')).toMatchObject({ preview: 'b1\nb2', kind: 'text' })
  expect(ask('editor.ai.context.get', { scope: 'selection', format: 'text' }).content).toBe('b1\nb2')
  expect(ask('editor.ai.selection.anchor.get')).toMatchObject({
    text: 'b1\nb2',
    table: { rect: [0, 1, 2, 2] },
  })
  host.send('toolbar.command.atomic', { commandId: 'editor.content.copy', payload: { selectionOnly: true } })
  const { html } = host.emitted.at(-1)!.payload as { html: string }
  const copied = new DOMParser().parseFromString(html, 'text/html')
  expect([...copied.querySelectorAll('table td')].map(cell => cell.textContent)).toEqual(['b1', 'b2'])
})

test.each([
  ['a heading by its id', 'editor.scroll.toHeading', { id: 'next' }, 'Next'],
  ['a heading by its position', 'editor.scroll.toHeading', { id: 'h-0' }, 'Plan'],
  ['nothing where no heading is', 'editor.scroll.toHeading', { id: 'h-6' }, undefined],
  ['nothing for what is no anchor', 'editor.scroll.toPosition', { anchor: { from: {}, to: 3 } }, undefined],
])('a phone is led to %s', (_what, commandId, payload, lit) => {
  const memo = open()
  host.emitted.length = 0
  host.send('toolbar.command.atomic', { commandId, payload })
  expect(memo.view.dom.querySelector('.memo-flash')?.textContent).toBe(lit)
  const scrolls = host.emitted.filter(({ event }) => event === 'editor.content.scroll.to')
  expect(scrolls).toHaveLength(lit ? 1 : 0)
})
