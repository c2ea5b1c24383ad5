import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'

/** How long nothing may scroll before the page counts as read again, in ms. */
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
  let timer: ReturnType<typeof setTimeout> | undefined
  let fingers = 0
  let hasNewText = false

  /** To scroll under a finger, or while the page still runs on after it, would break that off. */
  function waitForRest() {
    place = null
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (!fingers) place = findReadingPlace(view)
    }, REST)
  }

  const growth = new ResizeObserver(() => {
    // Removed, or in a section that has been folded.
    if (!place?.block.offsetHeight) return waitForRest()
    const { block, scroller, offset } = place
    if (!hasNewText) scroller.scrollBy(0, offsetOf(block, scroller) - offset)
    place = measure(block, scroller)
  })
  growth.observe(view.dom)

  /** ProseMirror itself keeps the place when the document changes, until the browser has laid that out. */
  function leaveToProseMirror({ transaction }: { transaction: Transaction }) {
    if (!transaction.docChanged || hasNewText) return
    hasNewText = true
    requestAnimationFrame(() => setTimeout(() => (hasNewText = false)))
  }
  editor.on('transaction', leaveToProseMirror)

  const endScrolls = listenToScrolls(view.dom, () => {
    if (!place || scrolledBy(place.scroller) !== place.scrolled) waitForRest()
  })
  const touches = new AbortController()
  for (const name of ['touchstart', 'touchend', 'touchcancel'] as const) {
    const follow = (event: TouchEvent) => {
      fingers = event.touches.length
      if (!place) waitForRest()
    }
    window.addEventListener(name, follow, { capture: true, passive: true, signal: touches.signal })
  }
  return () => {
    clearTimeout(timer)
    growth.disconnect()
    editor.off('transaction', leaveToProseMirror)
    endScrolls()
    touches.abort()
  }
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
    if (block instanceof HTMLElement && !block.closest('th')) return measure(block, scroller)
  }
  return null
}

const measure = (block: HTMLElement, scroller: Element | Window): ReadingPlace => ({
  block,
  scroller,
  scrolled: scrolledBy(scroller),
  offset: offsetOf(block, scroller),
})

const offsetOf = (block: Element, scroller: Element | Window) =>
  block.getBoundingClientRect().top + scrolledBy(scroller)

const scrolledBy = (scroller: Element | Window) =>
  scroller instanceof Element ? scroller.scrollTop : scroller.scrollY
