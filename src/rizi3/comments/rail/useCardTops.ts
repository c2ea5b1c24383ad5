import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { placeCards } from './placeCards.ts'

/** Places the cards so that none covers another, whatever height each has. */
export function useCardTops(
  anchorTops: ReadonlyMap<string, number>,
  ids: readonly string[],
  openId: string | null,
) {
  const [heights, setHeights] = useState<ReadonlyMap<string, number>>(new Map())
  const elements = useRef(new Map<Element, string>())
  const observer = useRef<ResizeObserver>(undefined)
  observer.current ??= new ResizeObserver(entries => {
    setHeights(before => {
      const after = new Map(before)
      for (const { target } of entries) {
        const id = elements.current.get(target)
        if (id) after.set(id, (target as HTMLElement).offsetHeight)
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
  const stackTop = Math.min(...tops.values())
  const stackBottom = Math.max(...[...tops].map(([id, top]) => top + (heights.get(id) ?? 0)))
  return { tops, watch, stackTop, stackBottom }
}
