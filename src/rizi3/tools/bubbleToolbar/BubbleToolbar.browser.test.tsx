import { Suspense } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { BubbleToolbar } from './BubbleToolbar.tsx'

updateHostProps({ scene: 'web' })

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

/** Opens a memo with its toolbar, in a window that it may fill. */
async function openWithToolbar(content: string) {
  const memo = openMemo(content)
  const scroller = { current: memo.view.dom.parentElement }
  Object.assign(scroller.current!.style, { height: '100vh', overflow: 'auto' })
  memo.commands.focus()
  await render(
    <Suspense>
      <BubbleToolbar editor={memo} scroller={scroller} column={scroller} />
    </Suspense>,
  )
  return { memo, scroller }
}

const toolbar = () => document.querySelector('[role=toolbar]')

test('Escape closes the toolbar until something else is selected', async () => {
  const { memo } = await openWithToolbar('<p>line</p>')
  memo.commands.setTextSelection({ from: 1, to: 4 })
  await expect.poll(toolbar).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await expect.poll(toolbar).toBeNull()
  expect(memo.state.selection.empty).toBe(false)
  memo.commands.setTextSelection({ from: 1, to: 3 })
  await expect.poll(toolbar).not.toBeNull()
})

test('over a selection that fills the window, the toolbar waits until the selection has stood still', async () => {
  const { memo, scroller } = await openWithToolbar('<p>line</p>'.repeat(200))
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
