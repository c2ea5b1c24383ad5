import { claimTouch, isOnControl } from './claimTouch.ts'

interface TapOptions {
  /** Asked at each click and touch. Where it says no, the element gets its usual events. */
  isAllowed?(): boolean
  /** The controls that are only a part of the element, as a selector. Others take their clicks for themselves. */
  allowControls?: string
}

/**
 * Calls back for a click, and for a short touch at its end: the click that browsers make of a touch comes after they have
 * moved the focus and brought up the keyboard.
 */
export function bindTap(
  element: HTMLElement,
  open: (event: Event) => void,
  { isAllowed = () => true, allowControls }: TapOptions = {},
) {
  const isMeant = (event: Event) => isAllowed() && !isOnControl(event, element, allowControls)
  element.addEventListener('touchstart', event => isMeant(event) && claimTouch(event, { tap: open }), {
    passive: true,
  })
  element.addEventListener('click', event => {
    if (!isMeant(event)) return
    event.preventDefault()
    event.stopPropagation()
    open(event)
  })
}
