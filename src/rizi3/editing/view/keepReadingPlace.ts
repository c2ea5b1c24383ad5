import type { Editor, EditorEvents } from '@tiptap/core'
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
  let wasAtTop = false

  /** To scroll under a finger, or while the page still runs on after it, would break that off. */
  function waitForRest() {
    place = null
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (!fingers) place = findReadingPlace(view)
    }, REST)
  }

  /** Whether the page has been scrolled since, or something else scrolls it: a short memo has no scroller of its own yet. */
  const isLeft = ({ scroller, scrolled }: ReadingPlace) =>
    getScrollerBounds(view.dom).scroller !== scroller || scrolledBy(scroller) !== scrolled

  const growth = new ResizeObserver(() => {
    // Removed, in a section that has been folded, or left by what scrolls in this frame.
    if (!place?.block.offsetHeight || isLeft(place)) return waitForRest()
    const { block, scroller, offset } = place
    if (!hasNewText) scroller.scrollBy(0, offsetOf(block, scroller) - offset)
    place = measure(block, scroller)
  })
  growth.observe(view.dom)

  function lookWhetherAtTop({ transaction }: EditorEvents['beforeTransaction']) {
    wasAtTop = transaction.docChanged && !scrolledBy(getScrollerBounds(view.dom).scroller)
  }
  editor.on('beforeTransaction', lookWhetherAtTop)

  /** ProseMirror itself keeps the place when the document changes, until the browser has laid that out. */
  function leaveToProseMirror({ transaction, appendedTransactions }: EditorEvents['transaction']) {
    if (!transaction.docChanged) return
    // It follows an element, which may hold other text now: a memo that has just arrived would open scrolled.
    if (wasAtTop && ![transaction, ...appendedTransactions].some(each => each.scrolledIntoView)) {
      const { scroller } = getScrollerBounds(view.dom)
      if (scrolledBy(scroller)) scroller.scrollTo({ top: 0 })
    }
    if (hasNewText) return
    hasNewText = true
    requestAnimationFrame(() => setTimeout(() => (hasNewText = false)))
  }
  editor.on('transaction', leaveToProseMirror)

  const endScrolls = listenToScrolls(view.dom, () => {
    if (!place || isLeft(place)) waitForRest()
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
    editor.off('beforeTransaction', lookWhetherAtTop)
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

function offsetOf(block: Element, scroller: Element | Window): number {
  const edge = scroller instanceof Element ? scroller.getBoundingClientRect().top : 0
  return block.getBoundingClientRect().top - edge + scrolledBy(scroller)
}

const scrolledBy = (scroller: Element | Window) =>
  scroller instanceof Element ? scroller.scrollTop : scroller.scrollY
