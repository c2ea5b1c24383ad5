import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import menuStyles from '../../../ui/menu/Menu.css?inline'
import { overlayLayer } from '../../../ui/overlays/overlayLayer.ts'
import panelStyles from '../../../ui/overlays/Panel.css?inline'
import { Sheet } from '../../../ui/overlays/Sheet.tsx'
import { dismissOnScroll } from '../../../ui/placement/dismissOnScroll.ts'
import { measureHost, placeHost } from '../../../ui/placement/placeHost.ts'
import { addStyles } from '../../../ui/styleRoot.ts'
import { useIsPhone } from '../../../ui/useMediaQuery.ts'
import popoverStyles from './GridPopover.css?inline'
import type { PopoverAnchor } from './popoverAnchor.ts'
import { useOwnFocus } from './useOwnFocus.ts'

for (const sheet of [panelStyles, menuStyles, popoverStyles]) addStyles(sheet)

interface GridPopoverProps {
  anchor: PopoverAnchor
  /** Names it for screen readers. */
  label: string
  className?: string
  onClose(): void
  children: ReactNode
}

/** A panel beside a place that may lie on a canvas. It closes with Escape, a press outside, and when its place scrolls away. */
export function GridPopover({ anchor, label, className = '', onClose, children }: GridPopoverProps) {
  const isPhone = useIsPhone()
  const panel = useRef<HTMLDivElement>(null)
  const close = useRef(onClose)
  close.current = onClose
  /** React's events also come from panels that were opened from this one, wherever they stand in the page. */
  const isPressInside = useRef(false)

  useOwnFocus(panel)

  useLayoutEffect(() => {
    if (isPhone) return
    const element = panel.current!
    const session = {}
    function place() {
      const rect = anchor.rect()
      if (!rect) return close.current()
      const { measured, ...size } = measureHost(element)
      placeHost(element, rect, size, { session, measured })
    }
    place()
    const sizes = new ResizeObserver(place)
    sizes.observe(element)
    const endScroll = dismissOnScroll({ anchorEl: anchor.el, onDismiss: () => close.current() })
    const endAnchor = anchor.subscribe?.(place)
    return () => {
      sizes.disconnect()
      endScroll()
      endAnchor?.()
    }
  }, [anchor, isPhone])

  useLayoutEffect(() => {
    function onPress() {
      if (!isPressInside.current) close.current()
      isPressInside.current = false
    }
    /** What had the focus may be gone since it was used. */
    function onKey(event: KeyboardEvent) {
      if (event.key === 'Escape' && event.target === document.body) close.current()
    }
    document.addEventListener('pointerdown', onPress)
    document.addEventListener('keydown', onKey)
    return () => {
      document.removeEventListener('pointerdown', onPress)
      document.removeEventListener('keydown', onKey)
    }
  }, [])

  const box = (
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className={`richkit-panel ${isPhone ? '' : 'grid-popover'} ${className}`}
      onPointerDownCapture={() => {
        isPressInside.current = true
      }}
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
  return createPortal(isPhone ? <Sheet onClose={onClose}>{box}</Sheet> : box, overlayLayer())
}
