import { FloatingList } from '@floating-ui/react'
import type { ComponentProps, KeyboardEvent } from 'react'
import { Panel, type PanelFocus } from '../overlays/Panel.tsx'
import { addStyles } from '../styleRoot.ts'
import menuStyles from './Menu.css?inline'
import { MenuContext, useMenu } from './menuState.ts'

addStyles(menuStyles)

/** The panel of a menu: entries, groups, separators, and fields or swatches where they help. */
export function MenuContent({ className = '', children, ...props }: ComponentProps<'div'> & PanelFocus) {
  const menu = useMenu()
  const { panel, parent } = menu

  // At phone size there is no room beside a menu: a submenu unfolds between the entries of its parent.
  if (parent && panel.isSheet) {
    if (!panel.open) return null
    return (
      <MenuContext value={parent}>
        <div className="richkit-menu-unfolded">{children}</div>
      </MenuContext>
    )
  }

  const { onKeyDown, ...floatingProps } = menu.getFloatingProps(props)
  return (
    <Panel
      panel={panel}
      className={`richkit-menu-content ${className}`}
      data-state={panel.open ? 'open' : 'closed'}
      onKeyDown={event => isTyping(event) || (onKeyDown as typeof props.onKeyDown)?.(event)}
      {...floatingProps}
    >
      <FloatingList elementsRef={menu.entries} labelsRef={menu.labels}>
        {children}
      </FloatingList>
    </Panel>
  )
}

/** Whether the key belongs to a text field inside the menu, which would else lose it to the search for entries. */
function isTyping(event: KeyboardEvent): boolean {
  const isInField = (event.target as Element).matches('input, textarea, [contenteditable]')
  return isInField && !['ArrowUp', 'ArrowDown', 'Escape', 'Tab'].includes(event.key)
}
