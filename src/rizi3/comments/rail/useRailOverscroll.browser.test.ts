import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useRailOverscroll } from './useRailOverscroll.ts'

test('cards that the wheel has moved beyond the text go back when the text scrolls, in a shadow root, too', async () => {
  const host = document.body.appendChild(document.createElement('div'))
  const scroller = host.attachShadow({ mode: 'open' }).appendChild(document.createElement('div'))
  scroller.style.cssText = 'height: 200px; overflow: auto'
  const panel = scroller.appendChild(document.createElement('div'))
  panel.style.height = '200px'
  const { result, act } = await renderHook(() => useRailOverscroll(panel, 0, 5000, true))
  await act(() => void panel.dispatchEvent(new WheelEvent('wheel', { deltaY: 50, cancelable: true })))
  expect(result.current.offset).toBe(50)
  // The text has grown, and no longer ends within sight.
  panel.style.height = '900px'
  await act(() => void scroller.dispatchEvent(new Event('scroll')))
  expect(result.current.offset).toBe(0)
  host.remove()
})
