import { createEmitter } from '../../../../common/createEmitter.ts'
/** Counts the moments at which cells may have moved, for what stands over the canvas. */
export function createLayoutCounter() {
  const changes = createEmitter()
  let count = 0
  return {
    get: () => count,
    subscribe: changes.subscribe,
    raise() {
      count++
      changes.emit()
    },
  }
}

export type LayoutCounter = ReturnType<typeof createLayoutCounter>
