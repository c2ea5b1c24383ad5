import { type ReactNode, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { overlayLayer } from '../../../ui/overlays/overlayLayer.ts'
import { Sheet } from '../../../ui/overlays/Sheet.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { useIsPhone } from '../../../ui/useMediaQuery.ts'
import drawerStyles from './Drawer.css?inline'
import { useOwnFocus } from './useOwnFocus.ts'

addStyles(drawerStyles)

interface DrawerProps {
  label: string
  /** Asked for by a press beside it, or with Escape. */
  onClose(): void
  children: ReactNode
}

/** A panel as high as the window, at its right edge. On phones it is a sheet. */
export function Drawer({ label, onClose, children }: DrawerProps) {
  const isPhone = useIsPhone()
  const panel = useRef<HTMLDivElement>(null)
  const beganBeside = useRef(false)
  const [before] = useState(() => document.activeElement as HTMLElement | null)
  useOwnFocus(panel)
  useEffect(() => () => before?.focus?.({ preventScroll: true }), [before])

  const box = (
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className="grid-drawer"
      onKeyDown={event => {
        event.stopPropagation()
        if (event.key !== 'Escape' || event.nativeEvent.isComposing || event.defaultPrevented) return
        event.preventDefault()
        onClose()
      }}
    >
      {children}
    </div>
  )
  return createPortal(
    isPhone ? (
      <Sheet onClose={onClose}>{box}</Sheet>
    ) : (
      // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape
      // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape
      <div
        className="grid-drawer-backdrop"
        onPointerDownCapture={event => {
          beganBeside.current = event.target === event.currentTarget
        }}
        // A tap that opened the drawer ends here, too.
        onClick={event => beganBeside.current && event.target === event.currentTarget && onClose()}
      >
        {box}
      </div>
    ),
    overlayLayer(),
  )
}
