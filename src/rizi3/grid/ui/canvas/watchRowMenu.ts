import { createLongPressTracker } from '../../../ui/touch/createLongPressTracker.ts'

/** Tells where somebody asks for a row's menu: with the right button, or a finger that rests. Gives what ends it. */
export function watchRowMenu(
  element: HTMLElement,
  onAsk: (point: { clientX: number; clientY: number }) => void,
) {
  const ending = new AbortController()
  const options = { signal: ending.signal, passive: true }
  const press = createLongPressTracker()
  element.addEventListener(
    'contextmenu',
    event => {
      event.preventDefault()
      // A finger has been answered already, and not every browser sends this for one.
      if (event.pointerType !== 'touch') onAsk(event)
    },
    { signal: ending.signal },
  )
  element.addEventListener(
    'touchstart',
    event => {
      const [touch] = event.touches
      press.setHandler(() => onAsk(touch))
      if (event.touches.length > 1) press.onTouchCancel()
      else press.onTouchStart(event)
    },
    options,
  )
  element.addEventListener('touchmove', press.onTouchMove, options)
  element.addEventListener('touchend', press.onTouchEnd, { signal: ending.signal })
  element.addEventListener('touchcancel', press.onTouchCancel, options)
  return () => {
    press.dispose()
    ending.abort()
  }
}
