import { afterEach, expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('the mouse selects within a line at the edge without scrolling, and scrolls beyond the edge', () => {
  const { view } = openMemo('<p>some words</p>'.repeat(80))
  view.setProps({ scrollThreshold: 48, scrollMargin: 48 })
  view.focus()
  const line = view.dom.children[40]
  line.scrollIntoView({ block: 'end' })
  const scrolled = scrollY
  const { left, top, height } = line.getBoundingClientRect()
  const mouse = (type: string, x: number, y: number) =>
    line.dispatchEvent(
      new MouseEvent(type, { clientX: left + x, clientY: top + y, buttons: 1, detail: 1, bubbles: true }),
    )
  mouse('mousedown', 1, height / 2)
  mouse('mousemove', 40, height / 2)
  expect(view.state.selection.empty).toBe(false)
  expect(scrollY).toBe(scrolled)
  mouse('mousemove', 40, height * 3)
  expect(scrollY).toBeGreaterThan(scrolled)
  mouse('mouseup', 40, height * 3)
})
