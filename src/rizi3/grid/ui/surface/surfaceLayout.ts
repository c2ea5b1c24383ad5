import { type RefObject, useLayoutEffect, useState } from 'react'

export type SurfaceLayout = 'desktop' | 'mobile'

/** What suits a width. Near the limit everything stays as it is, so that small changes don't move the tools to and fro. */
export function chooseSurfaceLayout(width: number, before: SurfaceLayout | null): SurfaceLayout {
  const least = before === null ? 720 : { desktop: 700, mobile: 740 }[before]
  return width < least ? 'mobile' : 'desktop'
}

/** The layout that suits the element's content width, while `isEnabled`. */
export function useSurfaceLayout(
  element: RefObject<HTMLElement | null>,
  isEnabled: boolean,
): SurfaceLayout | undefined {
  const [layout, setLayout] = useState<SurfaceLayout | null>(null)
  useLayoutEffect(() => {
    if (!isEnabled) return undefined
    const observer = new ResizeObserver(([{ contentRect }]) => {
      if (contentRect.width) setLayout(before => chooseSurfaceLayout(contentRect.width, before))
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element, isEnabled])
  return (isEnabled && layout) || undefined
}
