import type { OpenMemo } from '../../editing/features.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { claimTouch } from '../../ui/touch/claimTouch.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** The native app scrolls the page, by itself or under a finger. */
    'editor.content.scrolling': { scrolling?: boolean }
  }
}

/** How far a finger may move in a tap, in px. */
const TAP_DISTANCE = 10
/** How long after a scroll a touch is taken for one that stops it, in ms. */
const SETTLE_TIME = 300
/** Browsers send the mouse events of a tap within this time after it, in ms. */
const MOUSE_DELAY = 500

/** Keeps the caret in its place when a touch only scrolls the page, or stops it. Returns what ends it. */
export function scrollingGuard({ editor }: OpenMemo): () => void {
  const { dom } = editor.view
  let isScrolling = false
  let settledAt = 0
  let ignoredUntil = 0
  let start: Touch | undefined
  let isBornInScroll = false
  let hasMoved = false

  const endHearing = hostBus.on('editor.content.scrolling', ({ scrolling }) => {
    isScrolling = scrolling === true
    dom.classList.toggle('is-content-scrolling', isScrolling)
  })
  if (Platform.isEmbedded()) return endHearing

  function begin(event: TouchEvent) {
    start = event.touches[0]
    hasMoved = false
    isBornInScroll = isScrolling || Date.now() < settledAt
    // It stops the page, and opens no card.
    if (isScrolling) claimTouch(event, { tap() {}, hold() {} })
  }
  function move({ touches }: TouchEvent) {
    if (!start || !touches[0]) return
    const { clientX, clientY } = touches[0]
    const distance = Math.max(Math.abs(clientX - start.clientX), Math.abs(clientY - start.clientY))
    hasMoved ||= distance > TAP_DISTANCE
  }
  function end() {
    if (hasMoved || isBornInScroll) {
      settledAt = Date.now() + SETTLE_TIME
      ignoredUntil = Date.now() + MOUSE_DELAY
    }
    start = undefined
  }
  /** ProseMirror hears of it first and would take the place for a click. */
  function press(event: MouseEvent) {
    if (Date.now() >= ignoredUntil) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const stop = new AbortController()
  const options = { capture: true, passive: true, signal: stop.signal }
  dom.addEventListener('touchstart', begin, options)
  dom.addEventListener('touchmove', move, options)
  dom.addEventListener('touchend', end, options)
  dom.addEventListener('touchcancel', end, options)
  // On the parent, ahead of the listeners of the editor itself.
  dom.ownerDocument.addEventListener(
    'mousedown',
    event => {
      if (event.composedPath().includes(dom)) press(event)
    },
    { capture: true, signal: stop.signal },
  )
  return () => {
    endHearing()
    stop.abort()
    dom.classList.remove('is-content-scrolling')
  }
}
