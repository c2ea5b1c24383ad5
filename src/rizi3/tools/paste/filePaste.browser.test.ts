import type { Editor } from '@tiptap/core'
import { createElement, createRef } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { handleInsertMedia } from '../../blocks/files/insertMedia.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { Platform } from '../../shell/platform.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { loadConverters } from './markdownPaste.ts'
import { pasteInto } from './testing/pasteInto.ts'

const host = openTestContainer({ _name: 'memo' })
const PICTURE = new File(['picture'], 'Plan.png', { type: 'image/png' })

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  host.emitted.length = 0
})
afterEach(() => document.body.replaceChildren())

interface Request {
  nodeId: string
  fileId: string
  files: File[]
  source: string
  url?: string
}
const requests = () =>
  host.emitted
    .filter(({ event }) => event === 'EditorRequestFileDrop')
    .map(({ payload }) => payload as Request)
const blocks = ({ state }: Editor) => state.doc.children.map(node => node.textContent || node.type.name)

test('pasted files take the place of the selection, with a line below to write on', () => {
  const memo = openMemo('<p>one</p>')
  memo.commands.selectAll()
  pasteInto(memo, { 'text/plain': 'Plan.png' }, [PICTURE, PICTURE])
  expect(requests()).toMatchObject([{ source: 'file', files: [{ name: 'Plan.png' }, { name: 'Plan.png' }] }])
  memo.commands.insertContent('next')
  expect(blocks(memo)).toEqual(['imageUpload', 'next'])
  expect(memo.state.doc.firstChild!.attrs).toMatchObject({ limit: 2, nodeId: requests()[0].nodeId })
})

test('while pasted files are uploaded, a colleague can neither choose others in their place nor discard them', async () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>above</p>')
  pasteInto(editors[0], {}, [PICTURE])
  synchronise()
  const [here, there] = copies.map(awarenessOf)
  applyAwarenessUpdate(there, encodeAwarenessUpdate(here, [here.clientID]), 'server')
  const page = await render(createElement(MemoContent, { editor: editors[1], ref: createRef() }))
  await expect.element(page.getByText('Files will appear here')).toBeVisible()
})

test('in the native app, the host takes the files from its own clipboard, and one undo takes back only them', async () => {
  const isApp = vi.spyOn(Platform, 'isApp').mockReturnValue(true)
  const [memo] = openSharedMemo(1, '<p></p>').editors
  memo.view.focus()
  await userEvent.keyboard('one')
  pasteInto(memo, {}, [PICTURE])
  isApp.mockRestore()
  expect(host.emitted.map(({ event }) => event)).toContain('editor.paste.file')
  expect(blocks(memo)).toEqual(['one'])
  handleInsertMedia(memo, [{ url: 'a', fileName: 'Plan.png' }])
  await userEvent.keyboard('next')
  for (const written of [['one', 'image', 'next'], ['one', 'image', 'paragraph'], ['one']]) {
    expect(blocks(memo)).toEqual(written)
    memo.commands.undo()
  }
})

test.each([
  ['amid a line', 'one |two', ['one ', 'image', 'next', 'two']],
  ['at the end of a line', 'one|', ['one', 'image', 'next']],
  ['in place of a word', 'one |two| three', ['one ', 'image', 'next', ' three']],
])(
  'the next word stands below a file of the host %s, and one undo takes it back',
  async (_where, text, after) => {
    const [memo] = openSharedMemo(1, `<p>${text.replaceAll('|', '')}</p>`).editors
    memo.view.focus()
    const from = 1 + text.indexOf('|')
    memo.commands.setTextSelection({ from, to: text.lastIndexOf('|') + (text.split('|').length > 2 ? 0 : 1) })
    handleInsertMedia(memo, [{ url: 'a', fileName: 'Plan.png' }])
    await userEvent.keyboard('next')
    expect(blocks(memo)).toEqual(after)
    memo.commands.undo()
    memo.commands.undo()
    expect(blocks(memo)).toEqual([text.replaceAll('|', '')])
  },
)

test('a picture that an office program adds to its text is left out', () => {
  const memo = openMemo()
  pasteInto(memo, { 'text/html': '<table><tr><td>7</td></tr></table>', 'text/plain': '7' }, [PICTURE])
  expect(requests()).toEqual([])
  expect(memo.getText()).toContain('7')
})

test('a dropped file deletes nothing', () => {
  const memo = openMemo('<p>one</p><p>two</p>')
  memo.commands.setTextSelection({ from: 1, to: 4 })
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(PICTURE)
  const { right: clientX, top: clientY } = memo.view.dom.lastElementChild!.getBoundingClientRect()
  const event = new DragEvent('drop', {
    dataTransfer,
    clientX: clientX - 1,
    clientY: clientY + 1,
    cancelable: true,
  })
  memo.view.dom.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(true)
  expect(blocks(memo)).toEqual(['one', 'two', 'imageUpload'])
})

test('pictures from elsewhere in the web are stored by the host, and keep their address when that fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const memo = openMemo()
  const html = ['https://a.com/1.png', 'https://files.orvik.com/2.png', 'https://a.com/3.png']
    .map((src, index) => `<p>text ${index}<img src="${src}" alt="Plan"></p>`)
    .join('')
  pasteInto(memo, { 'text/html': html })
  expect(blocks(memo)).toEqual(['text 0', 'imageUpload', 'text 1', 'image', 'text 2', 'imageUpload'])
  await vi.waitFor(() => expect(requests()).toHaveLength(2))
  const [stored, failed] = requests()
  expect(stored).toMatchObject({ source: 'url', url: 'https://a.com/1.png' })
  const answer = { fileId: 'x', fileName: 'x.png' }
  host.send('HostFileUploadResult', {
    ...answer,
    nodeId: stored.nodeId,
    status: 'success',
    url: 'https://files.orvik.com/1.png',
  })
  host.send('HostFileUploadResult', { ...answer, nodeId: failed.nodeId, status: 'error' })
  const addresses = () => memo.state.doc.children.flatMap(({ attrs }) => attrs.src ?? [])
  await vi.waitFor(() =>
    expect(addresses()).toEqual([
      'https://files.orvik.com/1.png',
      'https://files.orvik.com/2.png',
      'https://a.com/3.png',
    ]),
  )
  expect(blocks(memo)).not.toContain('imageUpload')
  expect(requests()).toHaveLength(2)
})

test('a picture whose page was closed during the upload comes back from its address', async () => {
  const memo = openMemo()
  pasteInto(memo, { 'text/html': '<p>text<img src="https://a.com/5.png"></p>' })
  const left = memo.getHTML().replace(/data-node-id="[^"]+"/, 'data-node-id="of-another-page"')
  const reopened = openMemo(left)
  expect(blocks(reopened)).toContain('imageUpload')
  await vi.waitFor(() => expect(blocks(reopened)).toEqual(['text', 'image']), 5000)
  expect(reopened.state.doc.lastChild!.attrs.src).toBe('https://a.com/5.png')
})

test('pictures of Markdown go the same way', async () => {
  await loadConverters()
  const memo = openMemo()
  pasteInto(memo, { 'text/plain': '**one** ![Plan](https://a.com/4.png)' })
  await vi.waitFor(() => expect(requests()).toMatchObject([{ url: 'https://a.com/4.png' }]))
  expect(blocks(memo).slice(0, 2)).toEqual(['one', 'imageUpload'])
})
