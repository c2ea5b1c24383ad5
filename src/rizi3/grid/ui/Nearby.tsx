import { type ReactNode, useEffect, useRef, useState } from 'react'

interface NearbyProps {
  /** What the children will take of the page. */
  height: number
  /** They stay once they were shown, and with them the place to which a long table was scrolled. */
  stays?: boolean
  children: ReactNode
}

/** Shows a table only near what can be seen, or where somebody works: its canvas costs time and memory. */
export function Nearby({ height, stays = false, children }: NearbyProps) {
  const box = useRef<HTMLDivElement>(null)
  const [isNear, setIsNear] = useState(false)
  useEffect(() => {
    const element = box.current!
    const options: IntersectionObserverInit & { scrollMargin: string } = {
      rootMargin: '800px',
      // A memo scrolls inside the page, where the root's margin doesn't reach.
      scrollMargin: '800px',
    }
    const observer = new IntersectionObserver(entries => {
      const isInReach = entries.at(-1)!.isIntersecting || element.matches(':focus-within')
      setIsNear(isInReach)
      if (stays && isInReach) observer.disconnect()
    }, options)
    observer.observe(element)
    return () => observer.disconnect()
  }, [stays])
  return (
    <div ref={box} style={isNear ? undefined : { height }}>
      {isNear && children}
    </div>
  )
}
