import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { openSharedMemo } from '../app/testMemo.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test('one undo takes back a word of an input method, however long it took', async () => {
  const [memo] = openSharedMemo(1, '<p>one</p>').editors
  memo.commands.focus('end')
  for (const text of ['に', 'にほ', 'にほん']) {
    await cdp().send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
    await expect.poll(() => memo.getText()).toBe(`one${text}`)
    vi.advanceTimersByTime(3000)
  }
  await cdp().send('Input.insertText', { text: '日本' })
  await expect.poll(() => memo.getText()).toBe('one日本')
  memo.commands.undo()
  expect(memo.getText()).toBe('one')
})

test('one undo takes back a paste, and not the words typed just before', async () => {
  const [memo] = openSharedMemo(1, '<p></p>').editors
  memo.commands.focus()
  await userEvent.keyboard('one ')
  memo.view.pasteText('two')
  expect(memo.getText()).toBe('one two')
  memo.commands.undo()
  expect(memo.getText()).toBe('one ')
})
