import { Check } from 'lucide-react'
import { Icon } from '../Icon.tsx'
import { MenuEntry, type MenuEntryProps } from './MenuEntry.tsx'

type CheckProps = MenuEntryProps & { checked: boolean }

/** An entry that is on or off. */
export function MenuItemCheck({ checked, className = '', children, ...props }: CheckProps) {
  return (
    <MenuEntry
      role="menuitemcheckbox"
      aria-checked={checked}
      className={`richkit-menu-item-check ${className}`}
      {...props}
    >
      {children}
      {checked && <Icon icon={Check} className="richkit-menu-item-mark" />}
    </MenuEntry>
  )
}

/** An entry of which only one in its group is on. */
export function MenuItemRadio(props: CheckProps) {
  return <MenuItemCheck role="menuitemradio" {...props} />
}
