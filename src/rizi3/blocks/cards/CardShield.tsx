import { type ReactNode, useEffect, useRef } from 'react'
import { useIsQuickMode } from '../../shell/config/modes.ts'
import { drawCardShield } from './drawCardShield.ts'

/** Keeps taps and presses off a card while the memo is in quick mode: it neither opens nor gets selected. */
export function BindCardTapAndPress({
  children,
  className = '',
}: {
  children: ReactNode
  className?: string
}) {
  const isQuick = useIsQuickMode()
  const host = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!isQuick) return undefined
    const shield = drawCardShield()
    host.current!.append(shield)
    return () => shield.remove()
  }, [isQuick])
  return (
    <div ref={host} className={`card-shield-host ${isQuick ? 'is-shielded' : ''} ${className}`}>
      {children}
    </div>
  )
}
