import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { openSharedMemo } from '../app/testMemo.ts'
import { historyOf } from '../collab/binding/history.ts'

afterEach(() => document.body.replaceChildren())

test('one undo takes back a word of an input method, however long it took', async () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [memo] = editors
  memo.commands.focus('end')
  for (const text of ['に', 'にほ', 'にほん']) {
    await cdp().send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
    await expect.poll(() => memo.getText()).toBe(`one${text}`)
    // The history has a clock that no test can set: this is how it looks three seconds later.
    historyOf(copies[0]).lastChange -= 3000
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
