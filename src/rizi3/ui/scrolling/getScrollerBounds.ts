import { findScrollContainer } from './findScrollContainer.ts'

export interface ScrollerBounds {
  scroller: Element | Window
  /** In px of the viewport. */
  top: number
  bottom: number
}

/** What scrolls an element, and the part of the viewport in which that is seen. */
export function getScrollerBounds(element: Element): ScrollerBounds {
  const outer = findScrollContainer()
  if (outer) {
    const { top, bottom } = outer.getBoundingClientRect()
    return { scroller: outer, top, bottom }
  }
  for (let scroller = element.parentElement; scroller; scroller = scroller.parentElement) {
    const { overflowY } = getComputedStyle(scroller)
    if (!['auto', 'scroll'].includes(overflowY) || scroller.scrollHeight <= scroller.clientHeight) continue
    const { top } = scroller.getBoundingClientRect()
    return { scroller, top, bottom: top + scroller.clientHeight }
  }
  return { scroller: window, top: 0, bottom: window.innerHeight }
}
