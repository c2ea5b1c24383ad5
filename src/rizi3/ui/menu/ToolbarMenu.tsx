import { ChevronDown, type LucideIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button } from '../controls/Button.tsx'
import { Icon } from '../Icon.tsx'
import { Menu } from './Menu.tsx'
import { MenuContent } from './MenuContent.tsx'

interface ToolbarMenuProps {
  icon: LucideIcon
  label: string
  className?: string
  /** The side that leaves what it changes in sight. */
  placement?: 'bottom-start' | 'top-start'
  /** Closes it when the mouse leaves it. */
  closesOnLeave?: boolean
  children: ReactNode
}

/** A button of a toolbar that opens a menu: entries, or swatches. */
export function ToolbarMenu({
  icon,
  label,
  className,
  placement,
  closesOnLeave,
  children,
}: ToolbarMenuProps) {
  const [isOpen, setIsOpen] = useState(false)
  const trigger = (
    <Button data-style="ghost" className="richkit-toolbar-menu" aria-label={label} tooltip={label}>
      <Icon icon={icon} />
      <Icon icon={ChevronDown} size={14} />
    </Button>
  )
  return (
    <Menu trigger={trigger} open={isOpen} onOpenChange={setIsOpen} gutter={8} placement={placement}>
      <MenuContent className={className} onMouseLeave={() => closesOnLeave && setIsOpen(false)}>
        {children}
      </MenuContent>
    </Menu>
  )
}
