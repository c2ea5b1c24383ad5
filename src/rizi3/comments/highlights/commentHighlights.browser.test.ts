import { expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { showHighlights } from './commentHighlights.ts'

test.each([
  ['in the memo', '<img src="/a.svg">', 0],
  ['in a quote', '<blockquote><p>a</p><img src="/a.svg"></blockquote>', 4],
])('a commented card %s is marked', (_where, content, from) => {
  const memo = openMemo(content)
  showHighlights(memo.view, [{ commentId: 'one', from, to: from + 1 }])
  expect(memo.view.dom.querySelectorAll('.node-image.memo-comment')).toHaveLength(1)
  memo.destroy()
})
