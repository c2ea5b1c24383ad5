import { getContainer } from '../../shell/container.ts'

const MOST_ANCESTORS = 80

/**
 * The element of the embedding page that scrolls the editor: the nearest one around the container's shadow root. Null
 * without a shadow root. With `requireOverflow`, one that has nothing to scroll doesn't count.
 */
export function findScrollContainer({ requireOverflow = true } = {}): Element | null {
  let node: Node | null = getContainer()?.shadowRoot?.host ?? null
  for (let step = 0; node && step < MOST_ANCESTORS; step++) {
    if (node instanceof ShadowRoot) {
      node = node.host
      continue
    }
    if (node instanceof Element && scrolls(node, requireOverflow)) return node
    node = node.parentNode
  }
  return null
}

/** Where that element stands in the viewport: what floats beside the text is clipped there. */
export function getScrollContainerRect(): DOMRect | undefined {
  return findScrollContainer({ requireOverflow: false })?.getBoundingClientRect()
}

function scrolls(element: Element, requireOverflow: boolean): boolean {
  const { overflowY } = getComputedStyle(element)
  if (overflowY !== 'auto' && overflowY !== 'scroll') return false
  return !requireOverflow || element.scrollHeight > element.clientHeight
}
