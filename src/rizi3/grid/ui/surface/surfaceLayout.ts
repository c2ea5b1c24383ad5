import { type RefObject, useLayoutEffect, useState } from 'react'

type SurfaceLayout = 'desktop' | 'mobile'

/** The least width of the desktop layout, in px. Near it a surface stays as it is, or its tools would come and go. */
const DESKTOP_WIDTH = { none: 720, desktop: 700, mobile: 740 }

/** The layout that suits a width, after the one before. */
export const chooseSurfaceLayout = (width: number, before?: SurfaceLayout): SurfaceLayout =>
  width < DESKTOP_WIDTH[before ?? 'none'] ? 'mobile' : 'desktop'

/** The layout that suits the width within an element; undefined unless it is enabled. */
export function useSurfaceLayout(element: RefObject<HTMLElement | null>, isEnabled: boolean) {
  const [layout, setLayout] = useState<SurfaceLayout>()
  useLayoutEffect(() => {
    if (!isEnabled) return undefined
    const observer = new ResizeObserver(([{ contentRect }]) => {
      // A hidden table has no width.
      if (contentRect.width) setLayout(before => chooseSurfaceLayout(contentRect.width, before))
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element, isEnabled])
  return layout
}
