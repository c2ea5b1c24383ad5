import { useListItem, useMergeRefs } from '@floating-ui/react'
import { ChevronRight } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Icon } from '../Icon.tsx'
import { useMenu } from './menuState.ts'

export type MenuEntryProps = ComponentProps<'button'> & {
  /** Leaves the menu open after a click. */
  preventClose?: boolean
}

/** One line of a menu. With the class "is-destructive" it warns. */
export function MenuEntry({
  preventClose = false,
  className = '',
  children,
  onClick,
  ref,
  ...props
}: MenuEntryProps) {
  const menu = useMenu()
  const item = useListItem()
  const mergedRef = useMergeRefs([item.ref, ref])
  const hasSubmenu = props['aria-expanded'] !== undefined
  return (
    <button
      type="button"
      role="menuitem"
      ref={mergedRef}
      tabIndex={item.index === menu.activeIndex ? 0 : -1}
      className={`richkit-menu-item ${className}`}
      {...menu.getItemProps({
        ...props,
        onClick(event) {
          onClick?.(event as Parameters<typeof onClick>[0])
          if (!hasSubmenu && !preventClose) menu.closeAll()
        },
      })}
    >
      {children}
      {hasSubmenu && <Icon icon={ChevronRight} size={16} className="richkit-menu-item-arrow" />}
    </button>
  )
}
