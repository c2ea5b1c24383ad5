import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { openMemo } from '../../testing/testMemo.ts'
import { MarginCaret } from './MarginCaret.tsx'

afterEach(() => document.body.replaceChildren())

test('the mouse selects text from the margin on, and Shift and a click there select up to that line', async () => {
  const memo = openMemo('<p>one</p><p>two</p><p>three</p>')
  const area = document.body.appendChild(document.createElement('div'))
  area.style.padding = '0 50px'
  area.append(memo.view.dom)
  await render(<MarginCaret editor={memo} scroller={{ current: area }} column={{ current: memo.view.dom }} />)
  const mouse = (type: string, line: number, x: number, init?: MouseEventInit) => {
    const { left, top, height } = memo.view.dom.children[line].getBoundingClientRect()
    const place = { clientX: left + x, clientY: top + height / 2 }
    area.dispatchEvent(
      new MouseEvent(type, { ...place, buttons: 1, bubbles: true, cancelable: true, ...init }),
    )
  }
  const selected = () => memo.state.doc.textBetween(memo.state.selection.from, memo.state.selection.to, '|')

  mouse('mousedown', 1, -5)
  expect(selected()).toBe('')
  mouse('mousemove', 2, 200)
  expect(selected()).toBe('two|three')
  mouse('mousemove', 0, -5, { buttons: 0 })
  expect(selected()).toBe('two|three')
  mouse('mousedown', 0, -5, { shiftKey: true })
  expect(selected()).toBe('one|')
})
