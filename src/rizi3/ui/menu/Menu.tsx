import {
  safePolygon,
  useClick,
  useFloatingParentNodeId,
  useHover,
  useInteractions,
  useListNavigation,
  useMergeRefs,
  useRole,
  useTypeahead,
} from '@floating-ui/react'
import {
  type ComponentProps,
  cloneElement,
  type ReactElement,
  type ReactNode,
  useContext,
  useRef,
  useState,
} from 'react'
import { inFloatingTree } from '../overlays/inFloatingTree.tsx'
import { type FloatingPanelOptions, useFloatingPanel } from '../overlays/useFloatingPanel.ts'
import { useIsPhone } from '../useMediaQuery.ts'
import { MenuContext, type MenuState } from './menuState.ts'

type MenuProps = FloatingPanelOptions & {
  /** The button that opens it, or in a submenu the entry. Without one, `open` and `anchor` are given. */
  trigger?: ReactElement<ComponentProps<'button'>>
  /** How long the mouse rests on a submenu's entry before it opens, in ms. */
  showTimeout?: number
  /** A `MenuContent`. */
  children: ReactNode
}

/** A menu with its trigger. Inside the `MenuContent` of another menu it is a submenu. */
export const Menu = inFloatingTree(function Menu({
  trigger,
  showTimeout = 100,
  children,
  ...options
}: MenuProps) {
  const around = useContext(MenuContext)
  const parent = around?.panel.nodeId === useFloatingParentNodeId() ? around : null
  const isSubmenu = parent !== null
  const isPhone = useIsPhone()
  const beside = { placement: 'right-start', gutter: 2, shift: -6, escapeClosesAll: isPhone } as const
  const panel = useFloatingPanel(isSubmenu ? { ...beside, ...options } : options)
  const { context, open } = panel

  const [activeIndex, setActiveIndex] = useState<number | null>(null)
  const entries = useRef<(HTMLElement | null)[]>([])
  const labels = useRef<(string | null)[]>([])
  const opensOnHover = isSubmenu && !isPhone
  const { getReferenceProps, getFloatingProps, getItemProps } = useInteractions([
    useHover(context, { enabled: opensOnHover, delay: { open: showTimeout }, handleClose: safePolygon() }),
    useClick(context, { toggle: !opensOnHover, ignoreMouse: opensOnHover }),
    useRole(context, { role: 'menu' }),
    panel.dismissal,
    useListNavigation(context, {
      listRef: entries,
      activeIndex,
      onNavigate: setActiveIndex,
      nested: isSubmenu,
      loop: true,
    }),
    useTypeahead(context, { listRef: labels, activeIndex, onMatch: open ? setActiveIndex : undefined }),
  ])

  const menu: MenuState = {
    panel,
    parent,
    activeIndex,
    entries,
    labels,
    getFloatingProps,
    getItemProps,
    closeAll: parent?.closeAll ?? (() => context.onOpenChange(false)),
  }
  const triggerRef = useMergeRefs([panel.refs.setReference, trigger?.props.ref])
  return (
    <>
      {trigger &&
        cloneElement(trigger, {
          ...getReferenceProps({ ...trigger.props, ref: triggerRef }),
          // Floating UI takes every menu that opens from a panel for a submenu.
          role: isSubmenu ? 'menuitem' : trigger.props.role,
        })}
      <MenuContext value={menu}>{children}</MenuContext>
    </>
  )
})
