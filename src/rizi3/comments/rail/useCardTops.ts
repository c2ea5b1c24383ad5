import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { placeCards } from './placeCards.ts'

/** Places the cards so that none covers another, whatever height each has. */
export function useCardTops(
  anchorTops: ReadonlyMap<string, number>,
  ids: readonly string[],
  openId: string | null,
) {
  const [heights, setHeights] = useState<ReadonlyMap<string, number>>(new Map())
  const elements = useRef(new Map<HTMLElement, string>())
  const observer = useRef<ResizeObserver>(undefined)
  observer.current ??= new ResizeObserver(entries => {
    setHeights(before => {
      const after = new Map(before)
      for (const { target } of entries) {
        const element = target as HTMLElement
        const id = elements.current.get(element)
        if (id) after.set(id, element.offsetHeight)
      }
      return after
    })
  })
  useEffect(() => () => observer.current?.disconnect(), [])

  /** For the element of each card. Returns what ends it. */
  const watch = useCallback((id: string, element: HTMLElement) => {
    elements.current.set(element, id)
    observer.current!.observe(element)
    return () => {
      observer.current!.unobserve(element)
      elements.current.delete(element)
    }
  }, [])

  const key = ids.join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ids change with their key
  const tops = useMemo(() => {
    const cards = ids.flatMap((id, order) => {
      const anchorY = anchorTops.get(id)
      return anchorY === undefined ? [] : { id, anchorY, height: heights.get(id) ?? 0, order }
    })
    return placeCards(cards, openId)
  }, [anchorTops, heights, openId, key])
  useLayoutEffect(() => {
    for (const [{ style }, id] of elements.current) {
      const anchorTop = anchorTops.get(id)
      const shift = (tops.get(id) ?? 0) - (anchorTop ?? 0)
      style.top = `${anchorTop ?? 0}px`
      style.transform = shift ? `translateY(${shift}px)` : ''
      // Not `visibility: hidden`: a new comment takes the focus, perhaps before its place is known.
      style.opacity = anchorTop === undefined ? '0' : ''
    }
  })

  const stackTop = Math.min(...tops.values())
  const stackBottom = Math.max(...[...tops].map(([id, top]) => top + (heights.get(id) ?? 0)))
  return { watch, stackTop, stackBottom }
}
