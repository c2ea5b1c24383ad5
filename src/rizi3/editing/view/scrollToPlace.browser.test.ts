import { expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { scrollElementIntoView } from './scrollToPlace.ts'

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
