import { createLongPressTracker } from './createLongPressTracker.ts'

interface TouchActions {
  /** What a short touch does. The browser then moves no focus, and sends no click. */
  tap?(event: Event): void
  /** What a finger that rests does. */
  hold?(): void
}

interface Touch extends TouchActions {
  start: TouchEvent
  hasRested?: boolean
  listening: AbortController
}

let touch: Touch | undefined
const tracker = createLongPressTracker(() => {
  touch!.hasRested = true
  touch!.hold?.()
})

/**
 * Decides what a touch on a memo means. Listeners for "touchstart" call it with what a tap and a hold do in their place;
 * the first to name one is heard. A finger that moves does neither: it scrolls or drags.
 */
export function claimTouch(start: TouchEvent, { tap, hold }: TouchActions) {
  if (touch?.start !== start) touch = follow(start)
  touch.tap ??= tap
  touch.hold ??= hold
}

/** Follows a touch on its target, which hears of it to the end, even when it is drawn anew or removed. */
function follow(start: TouchEvent): Touch {
  touch?.listening.abort()
  const { target, touches } = start
  const listening = new AbortController()
  const followed: Touch = { start, listening }
  const listen = (on: EventTarget, name: string, listener: (event: never) => void, isPassive = true) =>
    on.addEventListener(name, listener as EventListener, {
      capture: true,
      passive: isPassive,
      signal: listening.signal,
    })

  tracker.onTouchCancel()
  if (touches.length === 1) tracker.onTouchStart(start)
  listen(target!, 'touchmove', tracker.onTouchMove)
  listen(target!, 'touchcancel', tracker.onTouchCancel)
  listen(document, 'scroll', tracker.onTouchCancel)
  listen(document, 'touchstart', (other: TouchEvent) => other !== start && tracker.onTouchCancel())
  listen(
    target!,
    'touchend',
    (event: TouchEvent) => {
      listening.abort()
      const { tap } = followed
      const isTap = tracker.isResting() && !event.defaultPrevented
      tracker.onTouchEnd(event)
      if (!tap || !event.cancelable) return
      // Browsers allow a click more movement.
      event.preventDefault()
      if (isTap) tap(event)
    },
    false,
  )
  // The web view's own menu would cancel the touch.
  listen(document, 'contextmenu', (event: Event) => followed.hold && event.preventDefault(), false)
  return followed
}

/** Whether a pointer event is the end of a finger that has rested. Widgets may take it for a click. */
export const endsHold = ({ pointerType }: Partial<PointerEvent>) =>
  pointerType === 'touch' && touch?.hasRested === true

const CONTROLS =
  'input, textarea, select, button, a, [contenteditable="true"], [role="textbox"], [role="dialog"], [role="menu"], [data-native-menu-ignore]'

/** Whether an event belongs to a control inside an element. `except` names those that are only a part of it. */
export function isOnControl({ target }: Event, element: Element, except?: string): boolean {
  const control = target instanceof Element ? target.closest(CONTROLS) : null
  const isInside = control !== null && control !== element && element.contains(control)
  return isInside && !(except && control.matches(except))
}
