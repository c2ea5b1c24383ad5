import { claimTouch } from '../../../ui/touch/claimTouch.ts'

/**
 * Tells where somebody asks for a row's menu: with the right button, or a finger that rests. `menuAt` gives what shows the
 * menu of the row at a point, if there is one. Gives what ends it.
 */
export function watchRowMenu(
  element: HTMLElement,
  menuAt: (point: { clientX: number; clientY: number }) => (() => void) | undefined,
) {
  const ending = new AbortController()
  const { signal } = ending
  element.addEventListener(
    'contextmenu',
    event => {
      event.preventDefault()
      // A finger has been answered already, and not every browser sends this for one.
      if (event.pointerType !== 'touch') menuAt(event)?.()
    },
    { signal },
  )
  element.addEventListener('touchstart', event => claimTouch(event, { hold: menuAt(event.touches[0]) }), {
    signal,
    passive: true,
  })
  return () => ending.abort()
}
