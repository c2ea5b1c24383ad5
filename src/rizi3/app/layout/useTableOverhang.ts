import { type RefObject, useLayoutEffect } from 'react'

const PROPERTIES = ['--tt-table-wrapper-overhang-start', '--tt-table-wrapper-overhang-end']

/**
 * Lets wide tables reach out of the text column, into the margins that the page has at the moment. Measures again when
 * the scroll container changes its width, or `layout`, which names all else that moves the column.
 */
export function useTableOverhang(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  layout: string,
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the layout decides where the column stands
  useLayoutEffect(() => {
    const [container, column] = [scroller.current, content.current]
    if (!container || !column) return
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    measure()

    function measure() {
      const { left, right } = column!.getBoundingClientRect()
      const innerLeft = container!.getBoundingClientRect().left + container!.clientLeft
      const innerRight = innerLeft + container!.clientWidth
      const room = [left - innerLeft + container!.scrollLeft, innerRight - right - container!.scrollLeft]
      for (const [side, property] of PROPERTIES.entries())
        column!.style.setProperty(property, `min(10rem, ${Math.max(0, room[side])}px)`)
    }

    return () => {
      observer.disconnect()
      for (const property of PROPERTIES) column.style.removeProperty(property)
    }
  }, [layout])
}
