const LONGEST_WAIT = 1000

/**
 * Does it once the browser has nothing more urgent to do, or after a second, unless the returned function is called before.
 * At once where requestIdleCallback is missing, as in Safari.
 */
export function whenIdle(work: () => void): () => void {
  if (typeof requestIdleCallback === 'undefined') {
    work()
    return () => {}
  }
  const id = requestIdleCallback(work, { timeout: LONGEST_WAIT })
  return () => cancelIdleCallback(id)
}
