import { type PointerEvent, type ReactNode, useRef } from 'react'
import { addStyles } from '../styleRoot.ts'
import { Backdrop } from './Backdrop.tsx'
import sheetStyles from './Sheet.css?inline'

addStyles(sheetStyles)

/** Pulled down further than this, the sheet closes. */
const FAR_ENOUGH = 70

/** Rises from the bottom edge of a phone. It closes with a tap beside it or when it is pulled down. */
export function Sheet({ onClose, children }: { onClose(): void; children: ReactNode }) {
  const sheet = useRef<HTMLDivElement>(null)
  const start = useRef<number | null>(null)

  function pull(event: PointerEvent) {
    if (start.current === null) return
    const distance = Math.max(0, event.clientY - start.current)
    Object.assign(sheet.current!.style, { transform: `translateY(${distance}px)`, transition: 'none' })
  }

  function release(event: PointerEvent) {
    if (start.current === null) return
    const isFar = event.clientY - start.current > FAR_ENOUGH
    start.current = null
    if (isFar) void slideOut()
    else Object.assign(sheet.current!.style, { transform: '', transition: '' })
  }

  async function slideOut() {
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
    const down = { duration: 140, easing: 'ease-in', fill: 'forwards' } as const
    if (!isStill) await sheet.current!.animate({ transform: 'translateY(100%)' }, down).finished
    onClose()
  }

  return (
    <Backdrop onPress={slideOut}>
      <div ref={sheet} className="richkit-sheet">
        <div
          className="richkit-sheet-grip"
          onPointerDown={event => {
            start.current = event.clientY
            event.currentTarget.setPointerCapture(event.pointerId)
          }}
          onPointerMove={pull}
          onPointerUp={release}
          onPointerCancel={release}
        />
        {children}
      </div>
    </Backdrop>
  )
}
