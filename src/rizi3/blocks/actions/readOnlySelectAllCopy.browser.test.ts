import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openMemo } from '../../testing/testMemo.ts'

test('a reader who selects everything copies the cards above and below the text, too', async () => {
  const memo = openMemo('<hr><p>one</p><hr>')
  memo.setEditable(false)
  const isToldOfSelection = new Promise(told =>
    document.addEventListener('selectionchange', told, { once: true }),
  )
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}')
  await isToldOfSelection
  const clipboardData = new DataTransfer()
  memo.view.dom.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }))
  expect(clipboardData.getData('text/html')).toMatch(/<hr.*one.*<hr/)
})
