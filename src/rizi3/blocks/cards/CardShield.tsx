import { type ReactNode, useEffect, useRef } from 'react'
import { useIsQuickMode } from '../../shell/config/modes.ts'

/** Keeps taps and presses off a card while the memo is in quick mode: it neither opens nor gets selected. */
export function BindCardTapAndPress({
  children,
  className = '',
}: {
  children: ReactNode
  className?: string
}) {
  const isQuick = useIsQuickMode()
  return (
    <div className={`card-shield-host ${isQuick ? 'is-shielded' : ''} ${className}`}>
      {children}
      {isQuick && <Shield />}
    </div>
  )
}

function Shield() {
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const ends = new AbortController()
    const listen = (name: string, listener: (event: Event) => void) =>
      element.current!.addEventListener(name, listener, { passive: false, signal: ends.signal })
    const swallow = (event: Event) => {
      event.preventDefault()
      event.stopPropagation()
    }
    for (const name of ['touchend', 'mousedown', 'click']) listen(name, swallow)
    listen('pointerdown', event => event.stopPropagation())
    return () => ends.abort()
  }, [])
  return (
    <div
      ref={element}
      className="card-shield"
      contentEditable={false}
      aria-hidden="true"
      data-quick-mode-shield=""
    />
  )
}
