import { type ComponentProps, useEffect, useRef } from 'react'
import { Platform } from '../../shell/platform.ts'
import { reportContentHeight } from './HostHeightPage.tsx'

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
      if (!onHeightChange) {
        last = reportContentHeight(observed, last) ?? last
        return
      }
      const height = observed.scrollHeight
      if (height !== last) onHeightChange(height)
      last = height
    })
    const start = setTimeout(() => observer.observe(observed), initialDelay)
    return () => {
      clearTimeout(start)
      observer.disconnect()
    }
  }, [disabled, initialDelay, onHeightChange])

  return <div ref={element} {...props} />
}
