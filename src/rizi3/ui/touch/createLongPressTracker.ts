const DELAY = 500
/** How far a finger may stray, in px. */
const TOLERANCE = 10
/** For how long after a long press the browser's click still belongs to it, in ms. */
const CLICK_WINDOW = 1000

export interface LongPressTracker {
  onTouchStart(event: TouchEvent): void
  onTouchMove(event: TouchEvent): void
  onTouchEnd(event: TouchEvent): void
  onTouchCancel(): void
  /** Whether a finger is down that has neither moved nor rested for long. */
  isResting(): boolean
  /** Whether a click is only the end of a long press. True once for each. */
  consumeClick(): boolean
  setHandler(handler: () => void): void
  dispose(): void
}

/** Recognises a finger that rests. Hand it the touches of an element, and cancel it when the page scrolls. */
export function createLongPressTracker(handler: () => void = () => {}): LongPressTracker {
  let start: { x: number; y: number } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let firedAt = 0

  function cancel() {
    clearTimeout(timer)
    start = undefined
  }

  return {
    onTouchStart({ touches: [touch] }) {
      if (!touch) return
      cancel()
      start = { x: touch.clientX, y: touch.clientY }
      firedAt = 0
      timer = setTimeout(() => {
        if (!start) return
        firedAt = Date.now()
        handler()
      }, DELAY)
    },
    onTouchMove({ touches: [touch] }) {
      if (!start || !touch) return
      const distance = Math.max(Math.abs(touch.clientX - start.x), Math.abs(touch.clientY - start.y))
      if (distance > TOLERANCE) cancel()
    },
    onTouchEnd(event) {
      if (firedAt) event.preventDefault()
      cancel()
    },
    onTouchCancel: cancel,
    isResting: () => start !== undefined && firedAt === 0,
    consumeClick() {
      const isFollowing = firedAt > 0 && Date.now() - firedAt < CLICK_WINDOW
      firedAt = 0
      return isFollowing
    },
    setHandler(next) {
      handler = next
    },
    dispose: cancel,
  }
}
