import { type ReactNode, useEffect, useRef, useState } from 'react'
import { watchNearViewport } from '../../ui/scrolling/nearViewport.ts'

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
  const [isShown, setIsShown] = useState(false)
  useEffect(() => {
    const element = box.current!
    return watchNearViewport(element, isNear =>
      setIsShown(wasShown => isNear || element.matches(':focus-within') || (stays && wasShown)),
    )
  }, [stays])
  return (
    <div ref={box} style={isShown ? undefined : { height }}>
      {isShown && children}
    </div>
  )
}
