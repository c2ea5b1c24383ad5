import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'

/**
 * Keeps the header row of a table in sight that scrolls sideways: `position: sticky` would stick to the box that scrolls.
 * Narrower tables need only CSS. Returns what ends it.
 */
export function followStickyHeader(frame: HTMLElement, wrapper: HTMLElement, table: HTMLElement): () => void {
  let endListening: (() => void) | undefined
  let pending = 0

  const schedule = () => {
    pending ||= requestAnimationFrame(() => {
      pending = 0
      shift()
    })
  }

  function shift() {
    const canStick = getHostProps()?.isPC && frame.matches('.has-header-row:not(.is-fitting)')
    const header = table.querySelector('tr')
    let distance = 0
    if (canStick && header) {
      const { top, bottom } = wrapper.getBoundingClientRect()
      // The cells begin below the table's collapsed border, and text would show in that gap.
      const hidden = visibleBox(frame).top - top - 1
      distance = Math.min(Math.max(0, hidden), bottom - top - header.offsetHeight)
    }
    frame.classList.toggle('table-sticky-shifted', distance > 0)
    frame.style.setProperty('--sticky-shift', `${distance}px`)
  }

  const start = requestAnimationFrame(() => {
    endListening = listenToScrolls(frame, schedule)
  })
  // A table that is widened past its box begins to scroll in it.
  const resizes = new ResizeObserver(schedule)
  resizes.observe(table)
  return () => {
    cancelAnimationFrame(start)
    cancelAnimationFrame(pending)
    resizes.disconnect()
    endListening?.()
  }
}

/** Where the header row stands while it sticks to the top of the page, and covers other rows. */
export function pinnedHeaderBand(table: HTMLElement): { top: number; bottom: number } | null {
  const row = table.querySelector('tr')
  const cell = row?.firstElementChild?.getBoundingClientRect()
  // The cells stick, and their row stays where it is.
  return cell && cell.top > row!.getBoundingClientRect().top + 1
    ? { top: cell.top, bottom: cell.bottom }
    : null
}

/** The part of the window in which an element can be seen: all that scrolls it cuts something off. */
export function visibleBox(element: Element) {
  const box = { top: 0, bottom: innerHeight, left: 0, right: innerWidth }
  for (let node: Node | null = element.parentNode; node; ) {
    if (node instanceof Element && /auto|scroll/.test(getComputedStyle(node).overflowY)) {
      const { top, left } = node.getBoundingClientRect()
      box.top = Math.max(box.top, top)
      box.bottom = Math.min(box.bottom, top + node.clientHeight)
      box.left = Math.max(box.left, left)
      box.right = Math.min(box.right, left + node.clientWidth)
    }
    node = node instanceof ShadowRoot ? node.host : node.parentNode
  }
  return box
}
