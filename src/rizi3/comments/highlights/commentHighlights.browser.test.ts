import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openMemo } from '../../testing/testMemo.ts'
import { selectThread, useRailState } from '../rail/railState.ts'
import { openHighlight, showHighlights } from './commentHighlights.ts'

test.each([
  ['in the memo', '<img src="/a.svg">', 0],
  ['in a quote', '<blockquote><p>a</p><img src="/a.svg"></blockquote>', 4],
])('a commented card %s is marked', (_where, content, from) => {
  const memo = openMemo(content)
  showHighlights(memo.view, [{ commentId: 'one', from, to: from + 1 }])
  expect(memo.view.dom.querySelectorAll('.node-image.memo-comment')).toHaveLength(1)
  memo.destroy()
})

test('Escape in the text closes the open thread', async () => {
  const memo = openMemo('<p>one</p>')
  showHighlights(memo.view, [{ commentId: 'one', from: 1, to: 4 }])
  selectThread('one')
  openHighlight(memo.view, 'one')
  memo.view.focus()
  await userEvent.keyboard('{Escape}')
  expect(useRailState.getState().selectedId).toBeNull()
  memo.destroy()
})
