import { type RefObject, useLayoutEffect } from 'react'

const PROPERTIES = ['--tt-table-wrapper-overhang-start', '--tt-table-wrapper-overhang-end']

/**
 * Lets wide tables reach out of the text column, into the margins that the page has at the moment. An open rail of
 * comments takes its room from them.
 */
export function useTableOverhang(column: RefObject<HTMLElement | null>, isActive: boolean) {
  useLayoutEffect(() => {
    const text = column.current
    const page = text?.parentElement
    if (!isActive || !text || !page) return
    const observer = new ResizeObserver(measure)
    observer.observe(page)
    observer.observe(text)
    // Here, the page is empty yet. Later, a new value restyles the whole memo.
    measure()

    function measure() {
      const inner = text!.getBoundingClientRect()
      const outer = page!.getBoundingClientRect()
      const room = [inner.left - outer.left, outer.right - inner.right]
      for (const [side, property] of PROPERTIES.entries())
        text!.style.setProperty(property, `min(10rem, ${Math.max(0, room[side])}px)`)
    }

    return () => {
      observer.disconnect()
      for (const property of PROPERTIES) text.style.removeProperty(property)
    }
  }, [column, isActive])
}
