import { GapCursor } from '@tiptap/pm/gapcursor'
import { afterEach, expect, test, vi } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { placeCaretBetweenBlocks } from './clickToCaret.ts'

afterEach(() => document.body.replaceChildren())

const film = '<div data-type="video" data-url="https://files.orvik.com/a.mp4"></div>'
const table = '<table><tr><td><p>a</p></td></tr></table>'

function clickAt(content: string, place: (blocks: DOMRect[]) => number) {
  const memo = openMemo(content)
  // The blocks stand apart, and away from the edges of the editor, as on the page.
  memo.view.dom.style.padding = '20px'
  const blocks = memo.view.dom.querySelectorAll<HTMLElement>(':scope > :not(.ProseMirror-widget)')
  for (const block of blocks) block.style.marginBlock = '20px'
  const boxes = [...blocks].map(block => block.getBoundingClientRect())
  const isPlaced = placeCaretBetweenBlocks(memo.view, boxes[0].left + 5, place(boxes))
  return { memo, isPlaced, $from: memo.state.selection.$from }
}

test.each<[string, string, (blocks: DOMRect[]) => number, number]>([
  ['between two dividers', '<hr><hr>', ([first, second]) => (first.bottom + second.top) / 2, 1],
  ['between two tables', table + table, ([first, second]) => (first.bottom + second.top) / 2, 1],
  ['above the first block', `${table}<p>x</p>`, ([first]) => first.top - 5, 0],
  ['below the last block', `<p>x</p>${table}`, ([, last]) => last.bottom + 5, 2],
])('a click %s goes on writing there', (_where, content, place, index) => {
  const { memo, isPlaced, $from } = clickAt(content, place)
  expect(isPlaced).toBe(true)
  expect($from.index(0)).toBe(index)
  memo.view.dispatch(memo.state.tr.insertText('new'))
  expect(memo.state.doc.child(index).textContent).toBe('new')
})

test.each([
  ['above', -5, 0],
  ['below', 5, 2],
])('a click right %s a card goes into the text there', (_where, distance, index) => {
  const { isPlaced, $from } = clickAt(`<p>x</p>${table}<p>y</p>`, ([, card]) =>
    distance < 0 ? card.top + distance : card.bottom + distance,
  )
  expect(isPlaced).toBe(true)
  expect([$from.index(0), $from.parentOffset]).toEqual([index, index ? 0 : 1])
})

test.each<[string, string, (blocks: DOMRect[]) => number]>([
  ['between lines of text', '<p>x</p><p>y</p>', ([first, second]) => (first.bottom + second.top) / 2],
  ['into a block', '<hr><hr>', ([first]) => first.top + first.height / 2],
  // There, the browser names the position behind the card.
  ['into the lower half of a card', `${film}${film}<p>x</p>`, ([, second]) => second.bottom - 5],
])('a click %s is left to ProseMirror', (_where, content, place) => {
  const { isPlaced, memo } = clickAt(content, place)
  expect(isPlaced).toBe(false)
  expect(memo.state.selection).not.toBeInstanceOf(GapCursor)
})

test('a finger between two cards puts the caret there, and the card that the browser gives it to stays closed', () => {
  const { view, state } = openMemo('<hr><hr>')
  const [first, second] = view.dom.children as unknown as HTMLElement[]
  first.style.marginBottom = '20px'
  const open = vi.fn()
  bindTap(first, open)
  const touch = (type: string, clientY: number) => {
    const touches = [new Touch({ identifier: 1, target: first, clientX: 50, clientY })]
    const event = new TouchEvent(type, {
      bubbles: true,
      cancelable: true,
      touches: type === 'touchend' ? [] : touches,
      changedTouches: touches,
    })
    first.dispatchEvent(event)
    return event.defaultPrevented
  }
  const between = (first.getBoundingClientRect().bottom + second.getBoundingClientRect().top) / 2
  touch('touchstart', between)
  touch('touchmove', between + 100)
  touch('touchend', between + 100)
  expect(view.state.selection.eq(state.selection)).toBe(true)

  touch('touchstart', between)
  expect(touch('touchend', between)).toBe(true)
  expect(view.state.selection).toBeInstanceOf(GapCursor)
  expect(view.state.selection.from).toBe(1)
  expect(open).not.toHaveBeenCalled()
})
