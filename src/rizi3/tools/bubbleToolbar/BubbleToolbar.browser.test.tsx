import { Suspense } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { BubbleToolbar } from './BubbleToolbar.tsx'

updateHostProps({ scene: 'web' })

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test('over a selection that fills the window, the toolbar waits until the selection has stood still', async () => {
  const memo = openMemo('<p>line</p>'.repeat(200))
  const scroller = { current: memo.view.dom.parentElement }
  Object.assign(scroller.current!.style, { height: '100vh', overflow: 'auto' })
  memo.commands.focus()
  await render(
    <Suspense>
      <BubbleToolbar editor={memo} scroller={scroller} column={scroller} />
    </Suspense>,
  )
  const toolbar = () => document.querySelector('[role=toolbar]')
  const fixedToolbar = () => document.querySelector('.bt-fixed-overlay [role=toolbar]')
  const select = (to: number) => memo.commands.setTextSelection({ from: 1, to })
  select(4)
  await vi.waitFor(() => expect(toolbar()).not.toBeNull(), 10_000)
  expect(fixedToolbar()).toBeNull()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  select(1150)
  scroller.current!.scrollTop = 1000
  await vi.waitFor(() => expect(toolbar()).toBeNull(), { interval: 1 })
  await vi.advanceTimersByTimeAsync(1000)
  select(1160)
  await vi.advanceTimersByTimeAsync(1000)
  expect(toolbar()).toBeNull()
  await vi.advanceTimersByTimeAsync(500)
  await vi.waitFor(() => expect(fixedToolbar()).not.toBeNull(), { interval: 1 })

  memo.commands.toggleBold()
  await vi.advanceTimersByTimeAsync(10)
  expect(fixedToolbar()).not.toBeNull()
  memo.commands.insertContentAt(1190, 'new')
  await vi.waitFor(() => expect(toolbar()).toBeNull(), { interval: 1 })
})
