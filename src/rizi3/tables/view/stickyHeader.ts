import { getHostProps } from '../../shell/config/hostConfiguration.ts'

/**
 * Keeps the header row of a table in sight that scrolls sideways: `position: sticky` would stick to the box that scrolls.
 * Narrower tables need only CSS. Returns what ends it.
 */
export function followStickyHeader(frame: HTMLElement, wrapper: HTMLElement, table: HTMLElement): () => void {
  let root: Node | undefined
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
      const hidden = visibleTop(frame) - top - 1
      distance = Math.min(Math.max(0, hidden), bottom - top - header.offsetHeight)
    }
    frame.classList.toggle('table-sticky-shifted', distance > 0)
    frame.style.setProperty('--sticky-shift', `${distance}px`)
  }

  // Scroll events don't leave a shadow root, and those of the page around it don't enter one.
  const start = requestAnimationFrame(() => {
    root = frame.getRootNode()
    root.addEventListener('scroll', schedule, { capture: true, passive: true })
  })
  window.addEventListener('scroll', schedule, { capture: true, passive: true })
  return () => {
    cancelAnimationFrame(start)
    cancelAnimationFrame(pending)
    root?.removeEventListener('scroll', schedule, { capture: true })
    window.removeEventListener('scroll', schedule, { capture: true })
  }
}

/** The lowest upper edge of all that scrolls the table. */
function visibleTop(element: HTMLElement): number {
  let top = 0
  for (let node: Node | null = element; node; ) {
    if (node instanceof Element && /auto|scroll/.test(getComputedStyle(node).overflowY)) {
      top = Math.max(top, node.getBoundingClientRect().top)
    }
    node = node instanceof ShadowRoot ? node.host : node.parentNode
  }
  return top
}
