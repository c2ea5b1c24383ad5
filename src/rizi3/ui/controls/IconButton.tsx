import { Icon, type IconName } from '../icons.tsx'
import { Button, type ButtonProps } from './Button.tsx'

type IconButtonProps = Omit<ButtonProps, 'children' | 'tooltip'> & {
  icon: IconName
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
      <Icon name={icon} />
    </Button>
  )
}
