import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react'
import { addStyles } from '../styleRoot.ts'
import { Avatar } from './Avatar.tsx'
import stackStyles from './AvatarStack.css?inline'

addStyles(stackStyles)

export interface StackedUser {
  userId?: string
  name?: string
  avatar?: string
  color?: string
}

interface AvatarStackProps {
  users: readonly StackedUser[]
  /** How many people there are, when the list holds only some of them. */
  total?: number
  /** The most avatars to show. */
  max?: number
  /** In px. */
  size?: number
  /** Shows no more than fit into the parent element. */
  autoFit?: boolean
  className?: string
}

/** People side by side, the first one on top, and how many more there are. */
export function AvatarStack(props: AvatarStackProps) {
  const { users, total = users.length, max = 5, size = 24, autoFit = false, className = '' } = props
  const overlap = Math.round(size / 4)
  const stack = useRef<HTMLSpanElement>(null)
  const [fitting, setFitting] = useState(Number.POSITIVE_INFINITY)

  useLayoutEffect(() => {
    const parent = stack.current?.parentElement
    if (!autoFit || !parent) return
    const measure = () => {
      if (parent.clientWidth > 0)
        setFitting(avatarsThatFit(parent.clientWidth, size, overlap, users.length, total, max))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(parent)
    return () => observer.disconnect()
  }, [autoFit, size, overlap, users.length, total, max])

  const shown = users.slice(0, Math.min(max, fitting))
  const rest = total - shown.length
  if (!shown.length && rest <= 0) return null
  const others = users.slice(shown.length).flatMap(({ name }) => name ?? [])
  const sizes = { '--avatar-stack-size': `${size}px`, '--avatar-stack-overlap': `${overlap}px` }
  return (
    <span ref={stack} className={`richkit-avatar-stack ${className}`} style={sizes as CSSProperties}>
      {shown.map((user, index) => (
        <Avatar
          key={user.userId || index}
          name={user.name}
          src={user.avatar}
          color={user.color}
          size={size}
          style={{ zIndex: shown.length - index }}
        />
      ))}
      {rest > 0 && (
        <span className="richkit-avatar-stack-rest" title={others.join(', ')}>
          +{rest}
        </span>
      )}
    </span>
  )
}

/** How many avatars of this size stand side by side in a width, with room for the count of the others. */
export function avatarsThatFit(
  width: number,
  size: number,
  overlap: number,
  count: number,
  total: number,
  max: number,
): number {
  const most = Math.min(count, max)
  const places = Math.floor((width - overlap) / (size - overlap))
  const needsCount = total > Math.min(most, places)
  return Math.max(0, Math.min(most, needsCount ? places - 1 : places))
}
