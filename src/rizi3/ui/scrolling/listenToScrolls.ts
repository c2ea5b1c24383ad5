/** Calls back on all scrolling around an element. Scroll events don't leave a shadow root, and those of the page around it don't enter one. */
export function listenToScrolls(element: Element, onScroll: (event: Event) => void): () => void {
  const listening = new AbortController()
  for (const target of [window, element.getRootNode()]) {
    target.addEventListener('scroll', onScroll, { capture: true, passive: true, signal: listening.signal })
  }
  return () => listening.abort()
}
