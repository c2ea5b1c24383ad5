import {
  FloatingFocusManager,
  FloatingNode,
  FloatingPortal,
  useDismiss,
  useFloating,
  useFloatingNodeId,
  useInteractions,
} from '@floating-ui/react'
import { Children, type ReactNode, useId } from 'react'
import { addStyles } from '../styleRoot.ts'
import { useIsPhone } from '../useMediaQuery.ts'
import { Backdrop } from './Backdrop.tsx'
import dialogStyles from './Dialog.css?inline'
import { FloatingRoot } from './FloatingRoot.tsx'
import { overlayLayer } from './overlayLayer.ts'
import type { PanelFocus } from './Panel.tsx'
import { Sheet } from './Sheet.tsx'

addStyles(dialogStyles)

interface DialogProps {
  open: boolean
  /** Called when the person wants it closed: Escape, or a press beside it. Without it, only its buttons close it. */
  onClose?(): void
  title: string
  /** When it begins with plain text, screen readers read it out as the dialog opens. */
  children?: ReactNode
  /** The buttons at its foot, the main one last. */
  actions?: ReactNode
  initialFocus?: PanelFocus['initialFocus']
  className?: string
}

/** Asks or tells something that must be settled before the page goes on. At phone size it rises from the bottom. */
export function Dialog(props: DialogProps) {
  return (
    <FloatingRoot>
      <DialogNode {...props} />
    </FloatingRoot>
  )
}

function DialogNode({
  open,
  onClose,
  title,
  children,
  actions,
  initialFocus = 'first',
  className = '',
}: DialogProps) {
  const id = useId()
  const isPhone = useIsPhone()
  const nodeId = useFloatingNodeId()
  const close = () => onClose?.()
  const { refs, context } = useFloating({ nodeId, open, onOpenChange: close })
  const { getFloatingProps } = useInteractions([useDismiss(context, { outsidePress: false })])
  if (!open) return <FloatingNode id={nodeId} />
  const beginsWithText = typeof Children.toArray(children)[0] === 'string'

  const dialog = (
    <FloatingFocusManager context={context} initialFocus={initialFocus === 'first' ? 0 : refs.floating}>
      <div
        ref={refs.setFloating}
        className={`richkit-dialog ${className}`}
        {...getFloatingProps({
          role: onClose ? 'dialog' : 'alertdialog',
          'aria-modal': true,
          'aria-labelledby': `${id}-title`,
          'aria-describedby': beginsWithText ? `${id}-body` : undefined,
        })}
      >
        <h2 id={`${id}-title`}>{title}</h2>
        {children && (
          <div id={`${id}-body`} className="richkit-dialog-body">
            {children}
          </div>
        )}
        {actions && <div className="richkit-dialog-actions">{actions}</div>}
      </div>
    </FloatingFocusManager>
  )
  return (
    <FloatingNode id={nodeId}>
      <FloatingPortal root={overlayLayer()}>
        {isPhone && onClose ? (
          <Sheet onClose={onClose}>{dialog}</Sheet>
        ) : (
          <Backdrop onPress={close}>{dialog}</Backdrop>
        )}
      </FloatingPortal>
    </FloatingNode>
  )
}
