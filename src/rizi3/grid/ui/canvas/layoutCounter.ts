/** Counts the moments at which cells may have moved, for what stands over the canvas. */
export function createLayoutCounter() {
  const listeners = new Set<() => void>()
  let count = 0
  return {
    get: () => count,
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    raise() {
      count++
      for (const listener of listeners) listener()
    },
  }
}

export type LayoutCounter = ReturnType<typeof createLayoutCounter>
