import { Icon } from '../icons.tsx'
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
      {checked && <Icon name="check" size={18} className="richkit-menu-item-mark" />}
    </MenuEntry>
  )
}

/** An entry of which only one in its group is on. */
export function MenuItemRadio(props: CheckProps) {
  return <MenuItemCheck role="menuitemradio" {...props} />
}
