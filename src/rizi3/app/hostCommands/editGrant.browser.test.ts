import type { Editor } from '@tiptap/core'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { NativeMessage } from '../../../bridge/messages.ts'
import '../../../bridge/pageSdk.ts'
import { installTapSelectionGuard } from '../../editing/selection/tapSelectionGuard.ts'
import { recordLocalId } from '../../editing/yjs/sharedDocument.ts'
import { setupNativeHandler } from '../../shell/bus/appAdapter.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { reportFocus } from '../editor/toolbarReports.ts'
import { buildAiSelectionSnapshot } from './aiSelectionSnapshot.ts'
import { followEditGrant } from './editGrant.ts'
import { listenToHost } from './listenToHost.ts'

let ends: (() => void)[] = []

/** What the app was told. */
const sent: NativeMessage[] = []

beforeAll(() => {
  Object.assign(window, { android: { onMessage: (text: string) => sent.push(JSON.parse(text)) } })
  Object.defineProperty(navigator, 'userAgent', { get: () => 'Mozilla (Linux; Android 14) Orvik/3' })
  setupNativeHandler()
})

beforeEach(() => {
  sent.length = 0
  ends = [listenToHost()]
})

afterEach(() => {
  for (const end of ends) end()
  useEditorStore.setState({ editGranted: true, editor: null })
  document.body.replaceChildren()
})

function open(content: string): Editor {
  const { editors, copies } = openSharedMemo(1, content)
  const [memo] = editors
  useEditorStore.setState({ editor: memo, yDoc: copies[0] })
  ends.push(followEditGrant(memo))
  return memo
}

/** What the app sends, as text. */
const command = (cmdId: string, params?: object) =>
  window.vesk.onMessage(JSON.stringify({ id: cmdId, type: 0, cmdId, params }))

const isWritable = ({ view }: Editor) => view.dom.getAttribute('contenteditable')

test('without the grant nobody can write in the page, and the buttons of the app still work', async () => {
  const memo = open('<p>one</p>')
  command('editor.editable', { editable: 'false' })
  expect(useEditorStore.getState().editGranted).toBe(false)
  expect(isWritable(memo)).toBe('false')
  memo.view.dom.setAttribute('contenteditable', 'true')
  await expect.poll(() => isWritable(memo)).toBe('false')

  memo.commands.selectAll()
  command('editor.text.bold')
  expect(memo.getHTML()).toContain('<strong>one</strong>')
  command('editor.editable', { editable: true })
  expect(isWritable(memo)).toBe('true')
  await expect.poll(() => memo.isFocused).toBe(true)
})

test('writing begins where the person touched the page, but not in a card', async () => {
  const memo = open('<p>one</p><hr><p>three four</p>')
  const { view } = memo
  const touch = (element: Element, part: number) => {
    const box = element.getBoundingClientRect()
    command('editor.editable', { editable: true, top: box.top + box.height / 2, left: box.left + part })
  }
  const third = document.createRange()
  third.selectNodeContents(view.dom.querySelectorAll('p')[1])
  touch(view.dom.querySelectorAll('p')[1], third.getBoundingClientRect().width + 50)
  expect(memo.state.selection.head).toBe(memo.state.doc.content.size - 1)
  touch(view.dom.querySelector('p')!, 0)
  expect(memo.state.selection.head).toBe(1)
  command('editor.editable', { editable: true, top: 5000 })
  expect(memo.state.selection.head).toBe(memo.state.doc.content.size - 1)
  view.dom.querySelector('hr')!.style.cssText = 'height: 40px; margin: 0'
  touch(view.dom.querySelector('hr')!, 20)
  expect(memo.state.selection.head).toBe(memo.state.doc.content.size - 1)
})

test('what somebody selects while only reading counts for the questions of the host', () => {
  const memo = open('<p>one two</p><table><tr><td>cell</td></tr></table>')
  memo.commands.setNodeSelection(9)
  command('editor.editable', { editable: false })
  expect(buildAiSelectionSnapshot(memo).empty).toBe(true)
  const text = memo.view.dom.querySelector('p')!.firstChild!
  getSelection()!.setBaseAndExtent(text, 7, text, 4)
  expect(buildAiSelectionSnapshot(memo)).toMatchObject({ preview: 'two', range: { from: 5, to: 8 } })
  recordLocalId(useEditorStore.getState().yDoc, 'local')
  command('editor.ai.selection.anchor.get.request')
  expect(sent.at(-1)?.params).toMatchObject({ text: 'two', table: null })
})

test('only who may write is writing: a reader has the focus without it', async () => {
  const memo = open('<p>one two</p>')
  ends.push(reportFocus(memo))
  const isActive = () => sent.findLast(({ cmdId }) => cmdId === 'editor.active.change')?.params
  command('editor.editable', { editable: false })
  memo.view.dom.focus()
  await expect.poll(isActive).toEqual({ active: false })
  command('editor.editable', { editable: true })
  await expect.poll(isActive).toEqual({ active: true })
  command('editor.editable', { editable: false })
  await expect.poll(isActive).toEqual({ active: false })
})

test.each([
  ['drops the selection of a reader', false, 0, 'p', 1],
  ['leaves a writer alone', true, 0, 'p', 0],
  ['that moves is none', false, 40, 'p', 0],
  ['on a card is for the card', false, 0, 'hr', 0],
])('a tap %s', (_what, isEditGranted, distance, touched, dismissals) => {
  const memo = open('<p>one two</p><hr>')
  const clearSelection = vi.fn(() => getSelection()!.removeAllRanges())
  const options = { isEditGranted: () => isEditGranted, clearSelection, cancelPending: vi.fn() }
  ends.push(installTapSelectionGuard(memo, options))
  memo.view.focus()
  memo.commands.setTextSelection({ from: 1, to: 4 })

  const target = memo.view.dom.querySelector(touched)!
  const finger = (clientX: number) => new Touch({ identifier: 1, target, clientX, clientY: 10 })
  const send = (type: string, touches: Touch[]) =>
    target.dispatchEvent(new TouchEvent(type, { touches, bubbles: true, cancelable: true }))
  send('touchstart', [finger(10)])
  send('touchmove', [finger(10 + distance)])
  const wentOn = send('touchend', [])
  expect(clearSelection).toHaveBeenCalledTimes(dismissals)
  expect(wentOn).toBe(dismissals === 0)
})
