import { useInteractions, useRole } from '@floating-ui/react'
import { type ReactNode, useEffect, useMemo, useRef } from 'react'
import menuStyles from '../../../ui/menu/Menu.css?inline'
import { inFloatingTree } from '../../../ui/overlays/inFloatingTree.tsx'
import { Panel } from '../../../ui/overlays/Panel.tsx'
import { useFloatingPanel } from '../../../ui/overlays/useFloatingPanel.ts'
import { dismissOnScroll } from '../../../ui/placement/dismissOnScroll.ts'
import { addStyles } from '../../../ui/styleRoot.ts'
import popoverStyles from './GridPopover.css?inline'
import { type PopoverAnchor, toFloatingAnchor } from './popoverAnchor.ts'

for (const sheet of [menuStyles, popoverStyles]) addStyles(sheet)

interface GridPopoverProps {
  anchor: PopoverAnchor
  /** Names it for screen readers. */
  label: string
  className?: string
  onClose(): void
  children: ReactNode
}

/** A panel beside a place that may lie on a canvas. It closes with Escape, a press outside, and when its place scrolls away. */
export const GridPopover = inFloatingTree(function GridPopover({
  anchor,
  label,
  className = '',
  onClose,
  children,
}: GridPopoverProps) {
  const close = useRef(onClose)
  close.current = onClose
  const place = useMemo(() => toFloatingAnchor(anchor), [anchor])
  const button = anchor.el?.matches('button') ? anchor.el : null
  const panel = useFloatingPanel({
    open: true,
    anchor: place,
    isAnchorTrigger: button !== null,
    onOpenChange: isOpen => isOpen || onClose(),
  })
  const { getFloatingProps } = useInteractions([useRole(panel.context), panel.dismissal])
  const { isSheet } = panel
  useEffect(() => {
    // What a panel has opened goes where the panel goes.
    if (isSheet || anchor.el?.closest('.grid-popover')) return undefined
    return dismissOnScroll({ anchorEl: anchor.el, onDismiss: () => close.current() })
  }, [anchor, isSheet])
  useEffect(() => {
    // The second press closes what the first one opened.
    function onClick(event: Event) {
      event.stopPropagation()
      close.current()
    }
    button?.addEventListener('click', onClick)
    return () => button?.removeEventListener('click', onClick)
  }, [button])
  return (
    <Panel
      panel={panel}
      className={`grid-popover ${className}`}
      {...getFloatingProps({ 'aria-label': label })}
    >
      {children}
    </Panel>
  )
})
