import type { LucideIcon } from 'lucide-react'
import { Icon } from '../Icon.tsx'
import { Button, type ButtonProps } from './Button.tsx'

type IconButtonProps = Omit<ButtonProps, 'children' | 'tooltip'> & {
  icon: LucideIcon
  /** Read to screen readers and shown as the tooltip. */
  label: string
}

/** A button that is only an icon. */
export function IconButton({ icon, label, className = '', ...props }: IconButtonProps) {
  return (
    <Button
      data-style="ghost"
      className={`richkit-icon-button ${className}`}
      aria-label={label}
      tooltip={label}
      {...props}
    >
      <Icon icon={icon} />
    </Button>
  )
}
