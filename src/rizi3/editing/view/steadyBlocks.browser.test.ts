import { afterEach, expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

/** What an input method does while somebody chooses among its words. */
const compose = (text: string) =>
  cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
const choose = (text: string) => cdp().send('Input.insertText', { text })

test('the first word of a memo is there once, though its line gets an id with the first letter', async () => {
  const memo = openMemo()
  memo.view.focus()
  await compose('に')
  await compose('にほ')
  await choose('日本')
  await expect.poll(() => memo.getText()).toBe('日本')
  expect(memo.state.doc.firstChild!.attrs.id).toBeTruthy()
})

test('somebody else may align the line in which a word is being chosen', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one</p>')
  const [anna, mei] = editors
  anna.commands.setTextSelection(4)
  anna.view.focus()
  await compose('に')
  mei.commands.setTextAlign('center')
  synchronise()
  await compose('にほ')
  await choose('日本')
  await expect.poll(() => anna.getText()).toBe('one日本')
  expect(anna.view.dom.querySelector('p')!.style.textAlign).toBe('center')
  mei.commands.unsetTextAlign()
  synchronise()
  expect(anna.view.dom.querySelector('p')!.style.textAlign).toBe('')
})
