import { afterEach, expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('what was written when the memo stopped being editable is kept as soon as it is again', async () => {
  const memo = openMemo()
  memo.commands.setContent([{ type: 'image', attrs: { src: 'data:,', desc: 'old' } }, { type: 'paragraph' }])
  const field = memo.view.dom.querySelector<HTMLTextAreaElement>('.block-caption')!
  field.focus()
  field.value = 'new'
  field.dispatchEvent(new InputEvent('input'))
  memo.setEditable(false)
  field.blur()
  await null
  expect(memo.state.doc.firstChild!.attrs.desc).toBe('old')
  memo.setEditable(true)
  expect(memo.state.doc.firstChild!.attrs.desc).toBe('new')
})
