import { afterEach, expect, test } from 'vitest'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const widthsAfter = (insert: (memo: ReturnType<typeof openMemo>) => void) => {
  const memo = takeCaret(
    openMemo('<table><tr><td colwidth="100">|</td><td colwidth="100"></td></tr></table>'),
  )
  insert(memo)
  const [row] = memo.state.doc.firstChild!.children
  return row.children.map(cell => cell.attrs.colwidth[0])
}

test('a column makes room for a mention, and for the widest of several blocks', () => {
  expect(widthsAfter(memo => memo.commands.insertMention({ id: 'mei', label: '陈美玲' }))).toEqual([100, 100])
  const [first, second] = widthsAfter(memo =>
    memo.commands.insertMention({ id: 'anna', label: 'Alexandra Lindqvist' }),
  )
  expect(first).toBeGreaterThan(180)
  expect(second).toBe(100)
  expect(
    widthsAfter(memo => memo.commands.insertContent([{ type: 'fileCard' }, { type: 'flowBlot' }])),
  ).toEqual([360, 100])
})
