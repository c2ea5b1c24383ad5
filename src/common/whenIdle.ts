const LONGEST_WAIT = 1000

/**
 * Runs the work once the browser is idle, after a second at the latest, unless the returned function is called before. Where
 * requestIdleCallback is missing, as in Safari, it runs at once.
 */
export function whenIdle(work: () => void): () => void {
  if (typeof requestIdleCallback === 'undefined') {
    work()
    return () => {}
  }
  const id = requestIdleCallback(work, { timeout: LONGEST_WAIT })
  return () => cancelIdleCallback(id)
}
