import type { ComponentProps, KeyboardEvent } from 'react'
import { addStyles } from '../styleRoot.ts'
import toolbarStyles from './Toolbar.css?inline'

addStyles(toolbarStyles)

type ToolbarProps = ComponentProps<'div'> & { 'aria-label': string }

/**
 * A floating bar of buttons, parted by `Separator`. A press leaves the focus and the selection where they are; arrow
 * keys, Home and End move among the buttons.
 */
export function Toolbar({ className = '', onKeyDown, onMouseDown, ...props }: ToolbarProps) {
  return (
    <div
      role="toolbar"
      className={`richkit-toolbar ${className}`}
      onKeyDown={event => {
        onKeyDown?.(event)
        if (!event.defaultPrevented) moveFocus(event)
      }}
      onMouseDown={event => {
        onMouseDown?.(event)
        if (!(event.target as Element).closest('input, textarea')) event.preventDefault()
      }}
      {...props}
    />
  )
}

function moveFocus(event: KeyboardEvent<HTMLElement>) {
  if ((event.target as Element).matches('input, textarea')) return
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')]
  const current = buttons.indexOf(event.target as HTMLElement)
  const targets: Record<string, number> = {
    ArrowRight: (current + 1) % buttons.length,
    ArrowLeft: (current - 1 + buttons.length) % buttons.length,
    Home: 0,
    End: buttons.length - 1,
  }
  if (current < 0 || !(event.key in targets)) return
  event.preventDefault()
  buttons[targets[event.key]].focus()
}
