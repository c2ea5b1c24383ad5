import { type RefObject, useLayoutEffect } from 'react'

/**
 * Gives a panel the focus, unless something in it has taken it. Both hold also when it opens from a menu, which gives the
 * focus back to its own button as it closes.
 */
export function useOwnFocus(panel: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const element = panel.current!
    const wanted = element.querySelector<HTMLElement>(':focus') ?? element
    wanted.focus({ preventScroll: true })
    const frame = requestAnimationFrame(() => {
      if (!element.matches(':focus-within')) wanted.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [panel])
}
