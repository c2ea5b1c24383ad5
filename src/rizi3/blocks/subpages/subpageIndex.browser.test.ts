import { afterEach, expect, test, vi } from 'vitest'
import { useEditorStore } from '../../shell/editorStore.ts'
import type { ApiEnvelope } from '../../shell/services/requestServer.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { applySubpagePreviewId, getSubpageIndexController } from './subpageIndexController.ts'

const host = openTestContainer({ _name: 'memo' })
const asked: { memoId: string; answer(reply: Partial<ApiEnvelope>): void }[] = []
host.container.request = ({ data }) =>
  new Promise(answer => asked.push({ memoId: (data as { memoId: string }).memoId, answer }))

const open: ReturnType<typeof openMemo>[] = []
afterEach(() => {
  for (const memo of open.splice(0)) memo.destroy()
  asked.splice(0)
  document.body.replaceChildren()
  useEditorStore.setState({ documentId: null })
})

const index = { type: 'subpageIndex', attrs: { id: 'index', maxDepth: 1 } }
const items = [
  { id: 'a/b', title: ' One ', children: [{ id: 'c', title: 'Two' }] },
  { id: 'd', fromType: 7 },
]

/** A memo with two indexes, which ask the server once. */
async function openIndex() {
  useEditorStore.setState({ documentId: 'memo-1' })
  const memo = openMemo()
  open.push(memo)
  await vi.waitFor(() => expect(memo.isInitialized).toBe(true))
  memo.commands.setContent([index, { type: 'subpageIndex' }, { type: 'paragraph' }])
  await vi.waitFor(() => expect(asked.length).toBe(1))
  return memo
}

const rows = (root: ParentNode) =>
  [...root.querySelectorAll('.subpage-index-link')].map(link => link.textContent)

test('all indexes of a memo share one request, and show as many levels as each wants', async () => {
  const memo = await openIndex()
  expect(asked[0].memoId).toBe('memo-1')
  asked[0].answer({ code: 0, data: { items } })
  await expect
    .poll(() => rows(memo.view.dom))
    .toEqual(['One', 'Untitled database', 'One', 'Two', 'Untitled database'])
  const copied = new DOMParser().parseFromString(memo.getHTML(), 'text/html')
  expect(copied.querySelector('a')?.getAttribute('href')).toBe('memo://a%2Fb')
  expect(copied.querySelector('[data-subpage-memo-id="memo-1"]')).not.toBeNull()

  host.send('editor.subpageIndex.refresh', {})
  await vi.waitFor(() => expect(asked.length).toBe(2))
  asked[1].answer({ code: 40300 })
  await expect.poll(() => memo.view.dom.textContent).toContain("You can't see these subpages")
})

test('subpages of the wrong kind stop neither the others nor a copy of the memo', async () => {
  const memo = await openIndex()
  const wrong = [
    null,
    { id: 1, title: 42 },
    { id: 'b', title: {}, children: [null, { id: 'c' }] },
    { id: 'd', children: 1 },
  ]
  asked[0].answer({ code: 0, data: { items: [...wrong, ...items] } })
  await expect.poll(() => rows(memo.view.dom).slice(0, 4)).toEqual(['42', 'Untitled', 'Untitled', 'One'])
  expect(memo.getHTML()).toContain('One')
})

test('an answer for the memo before counts no more', async () => {
  const memo = await openIndex()
  useEditorStore.setState({ documentId: 'memo-2' })
  await vi.waitFor(() => expect(asked.length).toBe(2))
  asked[0].answer({ code: 0, data: { items } })
  asked[1].answer({ code: 0, data: { items: [{ id: 'x', title: 'Other' }] } })
  await expect.poll(() => rows(memo.view.dom)).toEqual(['Other', 'Other'])
})

test('the host sets the levels of the block that asked, and of no other', async () => {
  const memo = await openIndex()
  getSubpageIndexController(memo).openSettings('index')
  const { payload } = host.emitted.findLast(({ event }) => event === 'editor.subpageIndex.settings')!
  const depth = () => memo.state.doc.firstChild!.attrs.maxDepth
  host.send('editor.subpageIndex.setLevels', { ...(payload as object), maxDepth: 3, requestId: 'another' })
  host.send('editor.subpageIndex.setLevels', { ...(payload as object), maxDepth: 99 })
  expect(depth()).toBe(1)
  host.send('editor.subpageIndex.setLevels', { ...(payload as object), maxDepth: 3 })
  expect(depth()).toBe(3)
  getSubpageIndexController(memo).openSettings('index')
  const { payload: next } = host.emitted.findLast(({ event }) => event === 'editor.subpageIndex.settings')!
  host.send('editor.subpageIndex.setLevels', { ...(next as object), maxDepth: null })
  expect(depth()).toBeNull()
})

test('a displayed text names the memo whose subpages it shows', async () => {
  const memo = openMemo('<p>none</p>')
  const controller = getSubpageIndexController(memo)
  await controller.ready()
  expect(asked).toEqual([])
  applySubpagePreviewId(memo, {
    content: '<div data-type="subpageIndex" data-subpage-memo-id="shown"></div>',
  })
  expect(controller.syncIdentity()).toBe('shown')
})
