import type { Editor, EditorEvents } from '@tiptap/core'
import type { EditorView } from '@tiptap/pm/view'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'

/** How long nothing may scroll before the page counts as resting, in ms. */
const REST = 100
/** How far below the top of the page a block is looked for, in px: a table's pinned header may cover the first ones. */
const DEPTH = 200

interface ReadingPlace {
  /** The uppermost block in sight. */
  block: HTMLElement
  scroller: Element | Window
  scrolled: number
  /** Where the block stands in what scrolls, in px. */
  offset: number
}

/**
 * Keeps the text in its place when diagrams, pictures and other blocks above it are drawn late. Most browsers do that by
 * themselves (scroll anchoring); WebKit doesn't. Returns what ends it.
 */
export function keepReadingPlace(editor: Editor): () => void {
  if (CSS.supports('overflow-anchor', 'auto')) return () => {}
  const { view } = editor
  let place: ReadingPlace | null = null
  let rest: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  let fingers = 0
  let hasWheelTurned = false
  /**
   * The page scrolls under a finger, or with an animation: after the finger, for a key, on the way to a heading. To scroll then
   * would break that off.
   */
  let isRunning = false
  let hasNewText = false
  let wasAtTop = false

  function keep() {
    if (place && !isRunning && !hasNewText) undoGrowth(place, view)
    place = findReadingPlace(view)
  }

  function endWaiting() {
    clearTimeout(rest)
    cancelAnimationFrame(frame)
  }

  function waitForRest() {
    isRunning = true
    endWaiting()
    rest = setTimeout(() => {
      // While a diagram was being drawn, the page may have run on. Its scroll event comes just before the next frame.
      frame = requestAnimationFrame(() => {
        if (fingers) return
        isRunning = false
        keep()
      })
    }, REST)
  }

  const growth = new ResizeObserver(() => {
    if (!isRunning || hasNewText) keep()
  })
  growth.observe(view.dom)

  function lookWhetherAtTop({ transaction }: EditorEvents['beforeTransaction']) {
    wasAtTop = transaction.docChanged && !scrolledBy(getScrollerBounds(view.dom).scroller)
  }
  editor.on('beforeTransaction', lookWhetherAtTop)

  /**
   * ProseMirror itself keeps the place when the document changes, until the browser has laid that out. It doesn't where a
   * transaction scrolls to the selection, as remote changes do while the caret is in sight.
   */
  function leaveToProseMirror({ transaction, appendedTransactions }: EditorEvents['transaction']) {
    const scrollsToSelection = [transaction, ...appendedTransactions].some(each => each.scrolledIntoView)
    if (!transaction.docChanged || scrollsToSelection) return
    // It follows an element, which may hold other text now: a memo that has just arrived would open scrolled.
    if (wasAtTop) {
      const { scroller } = getScrollerBounds(view.dom)
      if (scrolledBy(scroller)) scroller.scrollTo({ top: 0 })
    }
    if (hasNewText) return
    hasNewText = true
    requestAnimationFrame(() => setTimeout(() => (hasNewText = false)))
  }
  editor.on('transaction', leaveToProseMirror)

  const endScrolls = listenToScrolls(view.dom, () => {
    if (place && scrolledBy(place.scroller) === place.scrolled) return
    if (!hasWheelTurned) waitForRest()
    hasWheelTurned = false
    keep()
  })
  const inputs = new AbortController()
  const options = { capture: true, passive: true, signal: inputs.signal }
  window.addEventListener('wheel', () => (hasWheelTurned = true), options)
  for (const name of ['touchstart', 'touchend', 'touchcancel'] as const) {
    const follow = (event: TouchEvent) => {
      fingers = event.touches.length
      waitForRest()
      // What has moved under a finger that rested stays there.
      keep()
    }
    window.addEventListener(name, follow, options)
  }
  return () => {
    endWaiting()
    growth.disconnect()
    editor.off('beforeTransaction', lookWhetherAtTop)
    editor.off('transaction', leaveToProseMirror)
    endScrolls()
    inputs.abort()
  }
}

/** Scrolls by what has been drawn above the block. */
function undoGrowth({ block, scroller, offset }: ReadingPlace, view: EditorView) {
  const bounds = getScrollerBounds(view.dom)
  // At the top of the page, nothing above is out of sight. Browsers with scroll anchoring stay there, too.
  if (!scrolledBy(scroller)) return
  // Removed, in a section that has been folded, or something else scrolls: a short memo has no scroller of its own yet.
  if (!block.offsetHeight || bounds.scroller !== scroller) return
  const growth = offsetOf(block, scroller) - offset
  // The wheel may have turned so far that the growth lies below what is in sight now.
  if (growth && block.getBoundingClientRect().top - growth < bounds.bottom) scroller.scrollBy(0, growth)
}

function findReadingPlace(view: EditorView): ReadingPlace | null {
  const { scroller, top } = getScrollerBounds(view.dom)
  const { left, right } = view.dom.getBoundingClientRect()
  for (let y = top + 1; y < top + DEPTH; y += 8) {
    const inside = view.posAtCoords({ left: (left + right) / 2, top: y })?.inside ?? -1
    if (inside < 0) continue
    // What stands in a line moves when that breaks elsewhere.
    const isInline = view.state.doc.nodeAt(inside)?.isInline
    const block = view.nodeDOM(isInline ? view.state.doc.resolve(inside).before() : inside)
    // Header cells stick to the top.
    if (block instanceof HTMLElement && !block.closest('th')) {
      return { block, scroller, scrolled: scrolledBy(scroller), offset: offsetOf(block, scroller) }
    }
  }
  return null
}

function offsetOf(block: Element, scroller: Element | Window): number {
  const edge = scroller instanceof Element ? scroller.getBoundingClientRect().top : 0
  return block.getBoundingClientRect().top - edge + scrolledBy(scroller)
}

const scrolledBy = (scroller: Element | Window) =>
  scroller instanceof Element ? scroller.scrollTop : scroller.scrollY
