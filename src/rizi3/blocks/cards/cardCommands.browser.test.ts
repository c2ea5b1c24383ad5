import { NodeSelection } from '@tiptap/pm/state'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { NativeMessage } from '../../../bridge/messages.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { describeCardToolbar } from './cardCapabilities.ts'
import { runCardCommand } from './cardCommands.ts'
import { findCardById } from './cardElement.ts'

const sent: NativeMessage[] = []

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla (Linux; Android 14) Orvik/3')
  window.android = { onMessage: text => void sent.push(JSON.parse(text)) }
  await import('../../../bridge/pageSdk.ts')
})
afterEach(() => {
  document.body.replaceChildren()
  useEditorStore.setState({ compatBlocked: false })
})
afterAll(() => vi.restoreAllMocks())

const image = { type: 'image', attrs: { id: 'image', src: '/a.png', align: 'sideways' } }
const link = { type: 'messageLinkBlot', attrs: { id: 'link', href: 'https://a.example/copylink/x' } }

function openCards() {
  const memo = openMemo()
  memo.commands.setContent([image, link, { type: 'paragraph' }])
  const run = (cardId: string, cardType: string, command: string, more = {}) =>
    runCardCommand(memo, { id: 'request', params: { cardId, cardType, command, ...more } })
  return { memo, run, types: () => memo.getJSON().content!.map(({ type }) => type) }
}

test('the host learns what a card offers, and its commands do that and nothing else', async () => {
  const { memo, run, types } = openCards()
  const { element } = findCardById(memo, 'image', 'image')!
  expect(describeCardToolbar({ editor: memo, card: element })).toMatchObject({
    cardId: 'image',
    align: 'left',
    show: { copy: true, caption: true, delete: true, comment: false },
  })
  await run('image', 'image', 'alignRight')
  expect(memo.state.doc.firstChild!.attrs.align).toBe('right')
  useEditorStore.setState({ compatBlocked: true })
  await run('image', 'image', 'delete')
  useEditorStore.setState({ compatBlocked: false })
  await run('image', 'video', 'delete')
  await run('image', 'image', 'paste', { clipboard: { text: 'no' } })
  expect(types()).toEqual(['image', 'messageLinkBlot', 'paragraph'])
  await run('image', 'image', 'delete')
  expect(types()).toEqual(['messageLinkBlot', 'paragraph'])
})

test('a copied card reaches the app under its request, without ids, and is selected no more', async () => {
  const { memo, run } = openCards()
  memo.commands.setNodeSelection(0)
  await run('image', 'image', 'copy')
  const { id, params } = sent.findLast(({ cmdId }) => cmdId === 'editor.content.copy')!
  expect(id).toBe('request')
  expect(params!.html).toContain('src="/a.png"')
  expect(params!.html).not.toContain('data-id')
  expect(memo.state.selection).not.toBeInstanceOf(NodeSelection)
})

test('the host pastes behind a message link as one undo step, and a copy of a card is another card', async () => {
  const { editors } = openSharedMemo(1, '<p>above</p>')
  const [memo] = editors
  memo.commands.insertContentAt(7, [link])
  const run = (clipboard: unknown) =>
    runCardCommand(memo, { cardId: 'link', cardType: 'messageLinkBlot', command: 'paste', clipboard })
  const types = () => memo.getJSON().content!.map(({ type }) => type)
  await run({ html: ' ', text: '' })
  await run({ html: 'x'.repeat(2_000_001) })
  expect(types()).toEqual(['paragraph', 'messageLinkBlot'])
  const html = `<div data-type="messageLinkBlot" data-id="link" data-href="https://a.example/copylink/y"></div><p>text</p>`
  await run({ html, text: null })
  expect(types()).toEqual(['paragraph', 'messageLinkBlot', 'messageLinkBlot', 'paragraph'])
  expect(memo.state.doc.child(2).attrs.id).not.toBe('link')
  memo.commands.undo()
  expect(types()).toEqual(['paragraph', 'messageLinkBlot'])
})
