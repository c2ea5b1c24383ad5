import { type ComponentProps, useEffect, useRef } from 'react'
import { measureContentHeight } from '../../editing/view/measureContentHeight.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** How high the content of the page is, in px, for an app that sizes its view after it. */
    'editor.content.height': { height: number }
  }
}

type HeightObserverProps = ComponentProps<'div'> & {
  /** Gets the height in the host's place. */
  onHeightChange?: (height: number) => void
  disabled?: boolean
  /** How long the content gets to settle before the first look, in ms. */
  initialDelay?: number
}

/** Tells the native app how high its content is, whenever that changes. Elsewhere it does nothing. */
export function HeightObserver({
  onHeightChange,
  disabled = false,
  initialDelay = 100,
  ...props
}: HeightObserverProps) {
  const element = useRef<HTMLDivElement>(null)

  useEffect(() => {
    if (disabled || !Platform.isApp()) return
    let last: number | undefined
    const observed = element.current!
    const observer = new ResizeObserver(() => {
      const height = onHeightChange ? observed.scrollHeight : measureContentHeight(observed)
      if (height === last) return
      last = height
      if (onHeightChange) onHeightChange(height)
      else hostBus.emit('editor.content.height', { height })
    })
    const start = setTimeout(() => observer.observe(observed), initialDelay)
    return () => {
      clearTimeout(start)
      observer.disconnect()
    }
  }, [disabled, initialDelay, onHeightChange])

  return <div ref={element} {...props} />
}
