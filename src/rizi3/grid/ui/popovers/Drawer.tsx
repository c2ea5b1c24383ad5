import { type ReactNode, useLayoutEffect } from 'react'
import { Modal } from '../../../ui/overlays/Modal.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import drawerStyles from './Drawer.css?inline'
import { liftContainer } from './liftContainer.ts'

addStyles(drawerStyles)

interface DrawerProps {
  label: string
  /** Asked for by a press beside it, or with Escape. */
  onClose(): void
  children: ReactNode
}

/** A panel as high as the window, at its right edge. On phones it is a sheet. */
export function Drawer({ label, ...props }: DrawerProps) {
  useLayoutEffect(liftContainer, [])
  return <Modal open initialFocus="panel" className="grid-drawer" aria-label={label} {...props} />
}
