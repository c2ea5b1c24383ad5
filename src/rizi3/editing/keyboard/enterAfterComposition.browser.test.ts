import { afterEach, expect, test, vi } from 'vitest'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

// ProseMirror looks for WebKit when it loads.
vi.hoisted(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }))

afterEach(() => document.body.replaceChildren())

test('in WebKit, Enter begins the next item right after a composed word, but not when it accepts the word', () => {
  const { view } = takeCaret(openMemo('<ul><li><p>你|</p></li></ul>'))
  const press = (keyCode: number, target: Element = view.dom) => {
    const key = { key: 'Enter', keyCode, bubbles: true, cancelable: true }
    target.dispatchEvent(new KeyboardEvent('keydown', key))
    return view.state.doc.firstChild!.childCount
  }
  for (const name of ['compositionstart', 'compositionend'])
    view.dom.dispatchEvent(new CompositionEvent(name, { bubbles: true }))
  expect(press(229)).toBe(1)
  // As from a field in a block.
  expect(press(13, view.dom.firstElementChild!)).toBe(1)
  expect(press(13)).toBe(2)
})
