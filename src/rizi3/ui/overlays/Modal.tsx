import {
  FloatingFocusManager,
  FloatingNode,
  FloatingPortal,
  useDismiss,
  useFloating,
  useFloatingNodeId,
  useInteractions,
} from '@floating-ui/react'
import type { ComponentProps } from 'react'
import { useIsPhone } from '../useMediaQuery.ts'
import { Backdrop } from './Backdrop.tsx'
import { inFloatingTree } from './inFloatingTree.tsx'
import { overlayLayer } from './overlayLayer.ts'
import type { PanelFocus } from './Panel.tsx'
import { Sheet } from './Sheet.tsx'

export interface ModalOptions {
  open: boolean
  /** Called when the person wants it closed: Escape, or a press beside it. Without it, only its buttons close it. */
  onClose?(): void
  initialFocus?: PanelFocus['initialFocus']
}

/** A box that keeps the rest of the page out of reach while it is open. At phone size it rises from the bottom. */
export const Modal = inFloatingTree(function Modal({
  open,
  onClose,
  initialFocus = 'first',
  ...props
}: ModalOptions & ComponentProps<'div'>) {
  const isPhone = useIsPhone()
  const nodeId = useFloatingNodeId()
  const close = () => onClose?.()
  const { refs, context } = useFloating({ nodeId, open, onOpenChange: close })
  const { getFloatingProps } = useInteractions([useDismiss(context, { outsidePress: false })])
  if (!open) return <FloatingNode id={nodeId} />

  const box = (
    <FloatingFocusManager context={context} initialFocus={initialFocus === 'first' ? 0 : refs.floating}>
      <div ref={refs.setFloating} {...getFloatingProps({ role: 'dialog', 'aria-modal': true, ...props })} />
    </FloatingFocusManager>
  )
  return (
    <FloatingNode id={nodeId}>
      <FloatingPortal root={overlayLayer()}>
        {isPhone && onClose ? (
          <Sheet onClose={onClose}>{box}</Sheet>
        ) : (
          <Backdrop onPress={close}>{box}</Backdrop>
        )}
      </FloatingPortal>
    </FloatingNode>
  )
})
