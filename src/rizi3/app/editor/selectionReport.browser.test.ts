import type { Editor } from '@tiptap/core'
import { NodeSelection, type Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { type AppSelection, reportSelectionChange, SELECTION_PAUSE } from './selectionReport.ts'

let isEmbedded = false
let emit: MockInstance

beforeEach(() => {
  vi.useFakeTimers()
  emit = vi.spyOn(hostBus, 'emit').mockImplementation(() => {})
  vi.spyOn(Platform, 'isEmbedded').mockImplementation(() => isEmbedded)
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.advanceTimersByTime(SELECTION_PAUSE)
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

function reported(memo: Editor) {
  reportSelectionChange(memo, undefined, 'onFocus')
  return emit.mock.lastCall?.[1]
}

const BOLD_LINK = '<p><strong><em><a href="https://a.example">word</a></em></strong></p>'

test.each<[string, string, string[]]>([
  ['bold italic text', BOLD_LINK, ['bold', 'indent', 'italic', 'link', 'justifyLeft', 'paragraph']],
  ['a centred heading', '<h2 style="text-align: center">word</h2>', ['justifyCenter', 'h2']],
  ['a quote', '<blockquote><p>word</p></blockquote>', ['indent', 'justifyLeft', 'blockquote']],
  ['a list', '<ul><li><p>word</p></li></ul>', ['outdent', 'bullet', 'justifyLeft']],
])('the native app hears of %s in its own words', (_what, content, words) => {
  const memo = openMemo(content)
  memo.commands.selectAll()
  memo.commands.setTextSelection({
    from: memo.state.doc.content.size - 3,
    to: memo.state.doc.content.size - 2,
  })
  expect((reported(memo) as AppSelection).formatStyle).toEqual([...words, 'canInsertAIMeeting'])
})

test.each([
  ['a line', '<p>word</p>', true],
  ['a quote', '<blockquote><p>word</p></blockquote>', false],
])('the host may offer columns only where they can stand: %s', (_where, content, isOffered) => {
  const memo = openMemo(content)
  memo.commands.setTextSelection(3)
  expect((reported(memo) as AppSelection).canInsertMultiColumn).toBe(isOffered)
})

test('a container gets every fact under its own key', () => {
  isEmbedded = true
  const memo = openMemo('<p><strong>word</strong></p>')
  memo.commands.setTextSelection({ from: 1, to: 5 })
  expect(reported(memo)).toMatchObject({
    noSelectionContent: false,
    bold: true,
    italic: false,
    paragraph: true,
  })
  isEmbedded = false
})

test('a selected divider has no format', () => {
  const memo = openMemo('<hr><p></p>')
  memo.view.dispatch(memo.state.tr.setSelection(NodeSelection.create(memo.state.doc, 0)))
  expect((reported(memo) as AppSelection).formatStyle).toEqual([])
})

test('a burst gives its first and its last state; a dropped report none', () => {
  const memo = openMemo('<p>plain <strong>bold</strong></p>')
  for (const caret of [2, 3, 9]) {
    memo.commands.setTextSelection(caret)
    reportSelectionChange(memo, undefined, 'onSelectionUpdate')
  }
  vi.advanceTimersByTime(SELECTION_PAUSE)
  const styles = emit.mock.calls.map(([, payload]) => payload.formatStyle.includes('bold'))
  expect(styles).toEqual([false, true])

  reportSelectionChange(memo, undefined, 'onSelectionUpdate')
  reportSelectionChange.cancel()
  vi.advanceTimersByTime(SELECTION_PAUSE * 2)
  expect(emit).toHaveBeenCalledTimes(2)
})

test("what others write is told only when it changes one's own toolbar", () => {
  const memo = openMemo('<p>word</p>')
  const change = (change: Transaction, isRemote: boolean) => {
    memo.view.dispatch(change.setMeta(ySyncPluginKey, { isChangeOrigin: isRemote }))
    reportSelectionChange(memo, change, 'onSelectionUpdate')
    vi.advanceTimersByTime(SELECTION_PAUSE)
    return emit.mock.calls.length
  }
  expect(change(memo.state.tr.insertText('a', 1), false)).toBe(1)
  expect(change(memo.state.tr.insertText('b', 1), true)).toBe(1)
  expect(change(memo.state.tr.setBlockType(1, 1, memo.schema.nodes.heading), true)).toBe(2)
  expect(change(memo.state.tr.insertText('c', 1), false)).toBe(3)
})

test('nothing is sent while an input method composes', () => {
  const memo = openMemo('<p>word</p>')
  memo.view.dom.dispatchEvent(new CompositionEvent('compositionstart'))
  expect(reported(memo)).toBeUndefined()
})

test('after an undo, the host hears that there is something to redo', async () => {
  isEmbedded = true
  const [memo] = openSharedMemo(1, '<p>one</p>').editors
  memo.on('transaction', ({ transaction }) => reportSelectionChange(memo, transaction, 'onSelectionUpdate'))
  memo.commands.insertContentAt(4, 'x')
  vi.advanceTimersByTime(SELECTION_PAUSE)
  memo.commands.undo()
  await Promise.resolve()
  expect(emit.mock.lastCall?.[1]).toMatchObject({ redo: true })
  isEmbedded = false
})
