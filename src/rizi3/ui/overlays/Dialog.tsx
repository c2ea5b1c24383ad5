import { Children, type ReactNode, useId } from 'react'
import { addStyles } from '../styleRoot.ts'
import dialogStyles from './Dialog.css?inline'
import { Modal, type ModalOptions } from './Modal.tsx'

addStyles(dialogStyles)

interface DialogProps extends ModalOptions {
  title: string
  /** When it begins with plain text, screen readers read it out as the dialog opens. */
  children?: ReactNode
  /** The buttons at its foot, the main one last. */
  actions?: ReactNode
}

/** Asks or tells something that must be settled before the page goes on. */
export function Dialog({ title, children, actions, ...options }: DialogProps) {
  const id = useId()
  const beginsWithText = typeof Children.toArray(children)[0] === 'string'
  return (
    <Modal
      {...options}
      className="richkit-dialog"
      role={options.onClose ? 'dialog' : 'alertdialog'}
      aria-labelledby={`${id}-title`}
      aria-describedby={beginsWithText ? `${id}-body` : undefined}
    >
      <h2 id={`${id}-title`}>{title}</h2>
      {children && (
        <div id={`${id}-body`} className="richkit-dialog-body">
          {children}
        </div>
      )}
      {actions && <div className="richkit-dialog-actions">{actions}</div>}
    </Modal>
  )
}
