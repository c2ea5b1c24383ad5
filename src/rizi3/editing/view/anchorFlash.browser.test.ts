import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { flashBlock } from './anchorFlash.ts'

beforeEach(() => void vi.useFakeTimers())

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test('a block lights up for its time, whatever others write in it and around it', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one</p><p>two</p><hr>')
  const [memo, other] = editors
  const lit = () => [...memo.view.dom.querySelectorAll('.memo-flash')].map(each => each.textContent).join('|')
  flashBlock(memo, 5, 2000)
  expect(lit()).toBe('two')
  other.commands.insertContentAt(6, 'new ')
  synchronise()
  memo.commands.insertContentAt(0, '<p>zero</p>')
  expect(lit()).toBe('new two')

  vi.advanceTimersByTime(1500)
  flashBlock(memo, memo.state.doc.content.size - 1, 2000)
  expect(memo.view.dom.querySelectorAll('hr.memo-flash-block')).toHaveLength(1)
  vi.advanceTimersByTime(1500)
  expect(memo.view.dom.querySelectorAll('hr.memo-flash-block')).toHaveLength(1)
  vi.advanceTimersByTime(500)
  expect(memo.view.dom.querySelector('[class*=memo-flash]')).toBeNull()
})
