import type { EditorView } from '@tiptap/pm/view'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** The app scrolls its web view: `top` is in px from the top of the viewport. */
    'editor.content.scroll.to': { top: number }
  }
}

/** What stays free above a place that is scrolled to. */
const MARGIN = 100
/** Below a table's header that is pinned to the top. */
const MARGIN_BELOW_HEADER = 16

/** How long nothing scrolls when the page has arrived, in ms. */
const REST = 150
/** How long after the arrival an element is kept in its place, in ms. */
const FOLLOWED = 2000

/** The app scrolls again only for larger moves, in px. */
const THRESHOLD = 2

/** What tells that the person wants to be elsewhere. */
export const USER_INPUT = ['touchstart', 'pointerdown', 'wheel', 'keydown']

/** Brings a place into sight. `element` shows it, and comes to stand at the given edge where the page scrolls itself. */
export function scrollToPlace(
  view: EditorView,
  position: number,
  element: unknown,
  edge: ScrollLogicalPosition,
) {
  endLast()
  const isApp = !getHostProps()?.isPC
  const top = isApp ? view.coordsAtPos(position).top : 0
  if (!(element instanceof Element)) {
    if (isApp) scrollInApp(top)
  } else if (isApp) keepScrolling(view.dom, scrollerInApp(element, top))
  else keepScrolling(view.dom, behavior => scrollElementIntoView(element, { behavior, block: edge }))
}

/** Keeps the caret in sight, if it is there now, while pictures and cards above it are drawn. */
export function holdCaretInSight(view: EditorView) {
  const { top, bottom } = view.coordsAtPos(view.state.selection.head)
  const bounds = getScrollerBounds(view.dom)
  if (top < bounds.top || bottom > bounds.bottom) return
  endLast()
  keepScrolling(view.dom, () => {
    if (!view.isDestroyed) view.dispatch(view.state.tr.scrollIntoView())
  })
}

/** Has the app scroll to what stands at `top` now, and again when that has moved elsewhere than expected. */
function scrollerInApp(element: Element, top: number): () => void {
  const inside = top - element.getBoundingClientRect().top
  let last: number | undefined
  return () => {
    const now = element.getBoundingClientRect().top + inside
    const hasArrived = Math.abs(now - MARGIN) < THRESHOLD
    // The app may scroll around the page, where nothing moves for the page itself.
    if (!element.isConnected || hasArrived || now === last) return
    last = now
    scrollInApp(now)
  }
}

function scrollInApp(top: number) {
  if (top >= 0) hostBus.emit('editor.content.scroll.to', { top: Math.max(0, top - MARGIN) })
  // The event can't name a place above the viewport. Only a page that scrolls by itself has one.
  else window.scrollBy({ top: top - MARGIN, behavior: 'smooth' })
}

/**
 * Scrolls smoothly, and again whenever the page comes to rest, since pictures and diagrams that are drawn on the way or near
 * the place move it. Ends soon after the arrival, or with whatever the person does.
 */
function keepScrolling(memo: Element, scroll: (behavior?: ScrollBehavior) => void) {
  const following = new AbortController()
  const options = { capture: true, passive: true, signal: following.signal }
  let rest: ReturnType<typeof setTimeout>
  let ending: ReturnType<typeof setTimeout> | undefined
  const waitForRest = () => {
    clearTimeout(rest)
    rest = setTimeout(() => {
      scroll()
      ending ??= setTimeout(end, FOLLOWED)
    }, REST)
  }
  const growth = new ResizeObserver(waitForRest)
  const end = () => {
    clearTimeout(rest)
    clearTimeout(ending)
    growth.disconnect()
    endScrolls()
    following.abort()
  }
  endLast = end
  for (const event of USER_INPUT) window.addEventListener(event, end, options)
  const endScrolls = listenToScrolls(memo, waitForRest)
  scroll('smooth')
  growth.observe(memo)
}

let endLast = () => {}

/** The same as `scrollIntoView`, with room above the element. */
export function scrollElementIntoView(element: Element, options: ScrollIntoViewOptions) {
  const { scroller } = getScrollerBounds(element)
  const { style } = (scroller === window ? document.documentElement : scroller) as HTMLElement
  const room = Math.max(MARGIN, pinnedAbove(element) + MARGIN_BELOW_HEADER)
  // A margin of the element itself would be a change of the memo to ProseMirror.
  style.scrollPaddingTop = `${room}px`
  element.scrollIntoView(options)
  style.scrollPaddingTop = ''
}

/** How much of the top of the page the header row of its table covers when the element stands there, in px. */
export function pinnedAbove(element: Element): number {
  const header = element.closest('.richkit-table.has-header-row')?.querySelector('tr')
  return header && !header.contains(element) ? header.offsetHeight : 0
}
