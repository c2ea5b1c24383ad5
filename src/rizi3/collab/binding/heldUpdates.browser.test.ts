import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { holdUpdates } from './heldUpdates.ts'

afterEach(() => document.body.replaceChildren())

test('a caret that has just been moved stays there when a remote change arrives', async () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>one two</p>')
  const [mine, theirs] = editors
  mine.commands.focus('end')
  await expect.poll(() => mine.isFocused).toBe(true)
  theirs.commands.insertContentAt(1, 'zero ')
  // The browser tells of it later.
  getSelection()!.collapse(mine.view.dom.querySelector('p')!.firstChild, 3)
  holdUpdates(copies[0], () => {}).receive(synchronise)
  await userEvent.keyboard('!')
  expect(mine.getText()).toBe('zero one! two')
})
