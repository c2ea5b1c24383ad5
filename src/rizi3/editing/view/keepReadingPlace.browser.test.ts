import type { Transaction } from '@tiptap/pm/state'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { keepReadingPlace } from './keepReadingPlace.ts'

const ends: (() => void)[] = []

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // As in WebKit. The scroller below has no scroll anchoring either.
  vi.spyOn(CSS, 'supports').mockReturnValue(false)
  // ProseMirror's own question for it.
  Object.defineProperty(CSSStyleDeclaration.prototype, 'overflowAnchor', {
    value: undefined,
    configurable: true,
  })
})

afterEach(() => {
  for (const end of ends.splice(0)) end()
  Reflect.deleteProperty(CSSStyleDeclaration.prototype, 'overflowAnchor')
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Lets the browser tell of scrolling and sizes, and then time pass. */
async function pass(ms = 0) {
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  vi.advanceTimersByTime(ms)
}

const LINES = '<p>line</p>'.repeat(30)
const TEXT = `${LINES}<blockquote><p>quote</p></blockquote>${LINES}${LINES}`

/** A memo that is scrolled to its 40th line. Its quote stands for a block that is drawn late. */
async function read({ arrivesLate = false } = {}) {
  const memo = openMemo(arrivesLate ? '' : TEXT)
  const scroller = document.body.appendChild(document.createElement('div'))
  scroller.style.cssText = 'height: 400px; overflow: auto; overflow-anchor: none'
  scroller.append(memo.view.dom)
  ends.push(
    keepReadingPlace(memo),
    () => memo.destroy(),
    () => scroller.remove(),
  )
  if (arrivesLate) {
    await pass(1000)
    memo.commands.setContent(`<h1>title</h1>${TEXT}`)
    expect(scroller.scrollTop).toBe(0)
  }
  const line = memo.view.dom.querySelectorAll('p')[40]
  const top = () => line.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  scroller.scrollTop += top()
  await pass(1000)
  // The blocks have got their ids.
  await pass(1000)
  // On the element itself, it would be a change of the memo to ProseMirror.
  const style = scroller.appendChild(document.createElement('style'))
  const drawQuote = async (height: number) => {
    style.textContent = `blockquote { height: ${height}px }`
    await pass()
  }
  return { memo, scroller, top, drawQuote }
}

const touch = (name: string, touches: Touch[]) =>
  document.body.dispatchEvent(new TouchEvent(name, { touches, bubbles: true }))

test('text stays in its place while blocks above it are drawn, one after the other', async () => {
  const { top, drawQuote } = await read()
  for (const height of [300, 200]) {
    await drawQuote(height)
    expect(top()).toBeCloseTo(0, 0)
  }
})

test.each([
  ['deletes', (tr: Transaction) => tr.delete(0, tr.doc.child(0).nodeSize * 4)],
  ['adds', (tr: Transaction) => tr.insert(0, [tr.doc.child(0), tr.doc.child(0)])],
])('text stays in its place when a colleague %s lines above the caret', async (_what, change) => {
  const { memo, top } = await read()
  memo.commands.setTextSelection(memo.view.posAtDOM(memo.view.dom.querySelectorAll('p')[42], 0))
  // As y-tiptap does while the caret is in sight.
  memo.view.dispatch(change(memo.state.tr).scrollIntoView())
  await pass()
  expect(top()).toBeCloseTo(0, 0)
})

test('text moves by what the wheel turns, also while blocks above it are drawn', async () => {
  const { scroller, top, drawQuote } = await read()
  for (const [height, moved] of [
    [300, 20],
    [200, 40],
  ]) {
    scroller.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
    scroller.scrollTop -= 20
    await drawQuote(height)
    expect(top()).toBeCloseTo(moved, 0)
  }
})

test('text that moves at the end of other scrolling is back in its place once the page rests', async () => {
  const { scroller, top, drawQuote } = await read()
  scroller.scrollTop -= 20
  await pass()
  const scrolled = scroller.scrollTop
  await drawQuote(300)
  expect(scroller.scrollTop).toBe(scrolled)
  await pass(100)
  await pass()
  expect(top()).toBeCloseTo(20, 0)
})

test('a memo that arrives late opens at its top, and its text stays in its place from then on', async () => {
  const { top, drawQuote } = await read({ arrivesLate: true })
  await drawQuote(300)
  expect(top()).toBeCloseTo(0, 0)
})

test('nothing scrolls for what has moved the page around the memo', async () => {
  const { scroller, top, drawQuote } = await read()
  scroller.style.marginTop = '50px'
  await drawQuote(300)
  expect(top()).toBeCloseTo(0, 0)
})

test('nothing scrolls against a finger, and the next place that is read stays again', async () => {
  const { scroller, top, drawQuote } = await read()
  touch('touchstart', [new Touch({ identifier: 1, target: scroller })])
  scroller.scrollTop -= 20
  await pass(1000)
  const scrolled = scroller.scrollTop
  await drawQuote(300)
  expect(scroller.scrollTop).toBe(scrolled)
  touch('touchend', [])
  await pass(1000)
  const before = top()
  await drawQuote(200)
  expect(top()).toBeCloseTo(before, 0)
})

test('a line that is begun at the top moves nothing out of sight', async () => {
  const { memo, scroller, top, drawQuote } = await read()
  scroller.scrollTop = 0
  await pass(1000)
  memo.commands.insertContentAt(0, '<p>new</p>')
  await pass()
  expect(scroller.scrollTop).toBe(0)
  await pass(1000)
  scroller.scrollTop += top()
  await pass(1000)
  await drawQuote(300)
  expect(top()).toBeCloseTo(0, 0)
})
