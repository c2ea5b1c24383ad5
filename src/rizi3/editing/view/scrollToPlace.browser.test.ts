import { expect, onTestFinished, test, vi } from 'vitest'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { holdCaretInSight, scrollElementIntoView, scrollToPlace } from './scrollToPlace.ts'

const host = openTestContainer()

test('what is scrolled to has room above it, and stands below the pinned header of its table', () => {
  const rows = '<tr><td>row</td></tr>'.repeat(60)
  const memo = openMemo(`<table><tr><th>one<br>two<br>three<br>four<br>five<br>six</th></tr>${rows}</table>`)
  const scroller = document.body.appendChild(document.createElement('div'))
  scroller.style.cssText = 'height: 400px; overflow: auto'
  scroller.append(memo.view.dom)
  const [header, row] = [memo.view.dom.querySelector('tr')!, memo.view.dom.querySelectorAll('td p')[30]]
  const distance = () => row.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  scrollElementIntoView(row, { block: 'start' })
  expect(header.offsetHeight).toBeGreaterThan(100)
  expect(distance()).toBeCloseTo(header.offsetHeight + 16, 0)
  scroller.remove()
  memo.destroy()
})

test.each(['PC', 'iPhone'])(
  'the page arrives at a far place although what is drawn on the way moves it, unless the person goes elsewhere (%s)',
  async device => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
    onTestFinished(() => void vi.useRealTimers())
    updateHostProps({ device })
    const memo = openMemo('<p>line</p>'.repeat(400))
    const scroller = document.body.appendChild(document.createElement('div'))
    scroller.style.cssText = 'height: 400px; overflow: auto; overflow-anchor: none'
    scroller.append(memo.view.dom)
    const late = scroller.insertBefore(document.createElement('div'), memo.view.dom)
    const target = memo.view.dom.children[300]
    const distance = () => target.getBoundingClientRect().top - scroller.getBoundingClientRect().top
    host.container.bus!.on('editor.content.scroll.to', request => {
      scroller.scrollTop += (request as { top: number }).top
    })
    const jump = () => scrollToPlace(memo.view, memo.view.posAtDOM(target, 0), target, 'start')
    scroller.addEventListener('scroll', () => (late.style.height = '900px'), { once: true })
    jump()
    await expect.poll(distance).toBeCloseTo(100, -1)
    late.style.height = '1500px'
    await expect.poll(distance).toBeCloseTo(100, -1)

    scroller.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
    scroller.scrollTop = 0
    // The browser tells of the scrolling before the second frame.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    vi.advanceTimersByTime(5000)
    expect(scroller.scrollTop).toBe(0)
    scroller.remove()
    memo.destroy()
  },
)

test('the caret stays in sight while a picture above it is drawn', async () => {
  const memo = openMemo(`<p>picture</p>${'<p>line</p>'.repeat(20)}`)
  const scroller = document.body.appendChild(document.createElement('div'))
  scroller.style.cssText = 'height: 300px; overflow: auto; overflow-anchor: none'
  const late = scroller.appendChild(document.createElement('style'))
  scroller.append(memo.view.dom)
  memo.chain().focus('end').scrollIntoView().run()
  holdCaretInSight(memo.view)
  late.textContent = '.ProseMirror p:first-child { height: 900px }'
  const { bottom } = scroller.getBoundingClientRect()
  await expect.poll(() => memo.view.coordsAtPos(memo.state.selection.head).bottom).toBeLessThan(bottom)
  scroller.remove()
  memo.destroy()
})

test.each([
  ['a page', (host: HTMLElement) => host],
  ['a shadow root', (host: HTMLElement) => host.attachShadow({ mode: 'open' })],
])('a smooth scroll in %s runs to its end before the place is corrected', (_where, enter) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  updateHostProps({ device: 'PC' })
  const memo = openMemo('<p>line</p>')
  const host = document.body.appendChild(document.createElement('div'))
  const scroller = enter(host).appendChild(document.createElement('div'))
  scroller.append(memo.view.dom)
  const line = memo.view.dom.firstElementChild!
  const scroll = vi.spyOn(line, 'scrollIntoView')
  scrollToPlace(memo.view, 1, line, 'start')
  for (let step = 0; step < 10; step++) {
    vi.advanceTimersByTime(100)
    scroller.dispatchEvent(new Event('scroll'))
  }
  expect(scroll).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(200)
  expect(scroll).toHaveBeenCalledTimes(2)
  host.remove()
  memo.destroy()
})
