import { ChevronDown, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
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
  children: ReactNode
}

/** A button of a toolbar that opens a menu: entries, or swatches. */
export function ToolbarMenu({ icon, label, className, placement, children }: ToolbarMenuProps) {
  const trigger = (
    <Button data-style="ghost" className="richkit-toolbar-menu" aria-label={label} tooltip={label}>
      <Icon icon={icon} />
      <Icon icon={ChevronDown} size={14} />
    </Button>
  )
  return (
    <Menu trigger={trigger} gutter={8} placement={placement}>
      <MenuContent className={className}>{children}</MenuContent>
    </Menu>
  )
}
