import type { UseInteractionsReturn } from '@floating-ui/react'
import { createContext, type RefObject, useContext } from 'react'
import type { FloatingPanel } from '../overlays/useFloatingPanel.ts'

/** What a menu shares with its panel and its entries. */
export interface MenuState extends Pick<UseInteractionsReturn, 'getFloatingProps' | 'getItemProps'> {
  panel: FloatingPanel
  /** The menu that this one is a submenu of. */
  parent: MenuState | null
  activeIndex: number | null
  entries: RefObject<(HTMLElement | null)[]>
  labels: RefObject<(string | null)[]>
  /** Closes this menu and those that it belongs to. */
  closeAll(): void
}

export const MenuContext = createContext<MenuState | null>(null)

export function useMenu(): MenuState {
  const menu = useContext(MenuContext)
  if (!menu) throw new Error('This belongs inside a <Menu>.')
  return menu
}
