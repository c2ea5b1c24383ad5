import { useCallback, useEffect, useRef, useState } from 'react'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'

/** How close to the edge the panel counts as scrolled to its end, in px. */
const EDGE_TOLERANCE = 2
/** What stays free beyond the last card that the wheel can bring in, in px. */
const OVERSCROLL_PAD = 16

/**
 * Lets the wheel go on over the cards when the text has reached its end: beside a short memo, cards may stand above the
 * first line or below the last. Gives how far they are moved up, in px.
 */
export function useRailOverscroll(
  panel: HTMLElement | null,
  stackTop: number,
  stackBottom: number,
  isEnabled: boolean,
  topInset = 0,
) {
  const [offset, setOffset] = useState(0)
  const latest = useRef({ offset, stackTop, stackBottom, topInset })
  latest.current = { offset, stackTop, stackBottom, topInset }
  const measureNow = useRef<() => { least: number; most: number }>(undefined)
  const reset = useCallback(() => setOffset(0), [])

  useEffect(() => {
    if (!panel || !isEnabled) return reset()

    function measure() {
      const { top, bottom } = panel!.getBoundingClientRect()
      const area = getScrollerBounds(panel!)
      const { stackTop, stackBottom, topInset } = latest.current
      const below = stackBottom - (area.bottom - top)
      const above = Math.max(0, area.top - top) + topInset - stackTop
      return {
        isAtTop: top >= area.top - EDGE_TOLERANCE,
        isAtBottom: bottom <= area.bottom + EDGE_TOLERANCE,
        most: below > 0 ? below + OVERSCROLL_PAD : 0,
        least: above > 0 ? -above - OVERSCROLL_PAD : 0,
      }
    }

    measureNow.current = measure

    function scroll(event: WheelEvent) {
      const { offset } = latest.current
      const { isAtTop, isAtBottom, most, least } = measure()
      const wanted = offset + event.deltaY
      let next = offset
      if (event.deltaY > 0)
        next = offset < 0 ? Math.min(0, wanted) : isAtBottom ? Math.min(most, wanted) : offset
      if (event.deltaY < 0)
        next = offset > 0 ? Math.max(0, wanted) : isAtTop ? Math.max(least, wanted) : offset
      if (next === offset) return
      event.preventDefault()
      latest.current.offset = next
      setOffset(next)
    }

    function returnWithText() {
      const { offset } = latest.current
      if (!offset) return
      const { isAtTop, isAtBottom } = measure()
      if (offset > 0 ? !isAtBottom : !isAtTop) setOffset(0)
    }

    panel.addEventListener('wheel', scroll, { passive: false })
    const endScrolls = listenToScrolls(panel, returnWithText)
    return () => {
      panel.removeEventListener('wheel', scroll)
      endScrolls()
    }
  }, [panel, isEnabled, reset])

  // biome-ignore lint/correctness/useExhaustiveDependencies: other cards have other limits
  useEffect(() => {
    if (!latest.current.offset || !measureNow.current) return
    const { least, most } = measureNow.current()
    setOffset(offset => Math.min(most, Math.max(least, offset)))
  }, [stackTop, stackBottom])
  return { offset, reset }
}
