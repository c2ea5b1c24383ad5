import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openMemo } from '../../testing/testMemo.ts'

// ProseMirror looks for iOS when it loads.
vi.hoisted(() =>
  Object.defineProperties(navigator, {
    vendor: { value: 'Apple Computer, Inc.' },
    userAgent: { value: 'Mozilla/5.0 (iPhone) Mobile/15E148' },
  }),
)

test('Enter within code keeps what stands behind the caret', async () => {
  const { view, commands } = openMemo('<pre><code>one two</code></pre>')
  const pre = view.dom.querySelector('pre')!
  view.focus()
  commands.setTextSelection(view.posAtDOM(pre.firstChild!, 3))
  const key = { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true }
  view.dom.dispatchEvent(new KeyboardEvent('keydown', key))
  // WebKit divides the whole element.
  const rest = pre.cloneNode() as Element
  rest.append((pre.firstChild as Text).splitText(3))
  pre.after(rest)
  getSelection()!.collapse(rest.firstChild, 0)
  await expect.poll(() => view.state.doc.textContent).toBe('one\n two')
  expect(view.dom.querySelectorAll('pre')).toHaveLength(1)
  await userEvent.keyboard('x')
  expect(view.state.doc.textContent).toBe('one\nx two')
})
