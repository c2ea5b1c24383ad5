const TOLERANCE = 10
const LONGEST = 500
/** For how long the browser's click still belongs to a finger that moved or rested, in ms. */
const CLICK_WINDOW = 500

/**
 * Calls back for a click, and for a short touch at its end: the click that browsers make of a touch comes after they have
 * moved the focus and brought up the keyboard. Where `isAllowed` says no, the element gets its usual events.
 */
export function bindTap(element: HTMLElement, open: (event: Event) => void, isAllowed = () => true) {
  let start: { x: number; y: number; time: number } | undefined
  let noClickBefore = 0
  const act = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
    open(event)
  }
  element.addEventListener(
    'touchstart',
    ({ touches }) => {
      const [{ clientX: x, clientY: y }] = touches
      start = touches.length === 1 ? { x, y, time: Date.now() } : undefined
    },
    { passive: true },
  )
  element.addEventListener(
    'touchmove',
    ({ touches: [{ clientX, clientY }] }) => {
      if (start && Math.max(Math.abs(clientX - start.x), Math.abs(clientY - start.y)) > TOLERANCE)
        start = undefined
    },
    { passive: true },
  )
  element.addEventListener(
    'touchend',
    event => {
      const isTap = start && Date.now() - start.time < LONGEST
      start = undefined
      if (!isTap) noClickBefore = Date.now() + CLICK_WINDOW
      else if (isAllowed()) act(event)
    },
    { passive: false },
  )
  element.addEventListener('click', event => {
    if (!isAllowed()) return
    if (Date.now() >= noClickBefore) return act(event)
    event.preventDefault()
    event.stopPropagation()
  })
}
