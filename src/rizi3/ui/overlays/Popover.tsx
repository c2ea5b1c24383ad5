import { useClick, useInteractions, useMergeRefs, useRole } from '@floating-ui/react'
import { type ComponentProps, cloneElement, type ReactElement, type ReactNode } from 'react'
import { addStyles } from '../styleRoot.ts'
import { inFloatingTree } from './inFloatingTree.tsx'
import { Panel, type PanelFocus } from './Panel.tsx'
import popoverStyles from './Popover.css?inline'
import { type FloatingPanelOptions, useFloatingPanel } from './useFloatingPanel.ts'

addStyles(popoverStyles)

type PopoverProps = FloatingPanelOptions &
  PanelFocus & {
    /** The button that opens it. Without one, `open` and `anchor` are given. */
    trigger?: ReactElement<ComponentProps<'button'>>
    /** Names it for screen readers. */
    label: string
    className?: string
    children: ReactNode | ((close: () => void) => ReactNode)
  }

/** A small panel for anything: a form, colours, a preview. At phone size it rises from the bottom. */
export const Popover = inFloatingTree(function Popover({
  trigger,
  label,
  className = '',
  modal,
  returnFocus,
  initialFocus,
  children,
  ...options
}: PopoverProps) {
  const panel = useFloatingPanel(options)
  const { getReferenceProps, getFloatingProps } = useInteractions([
    useClick(panel.context),
    useRole(panel.context),
    panel.dismissal,
  ])
  const triggerRef = useMergeRefs([panel.refs.setReference, trigger?.props.ref])
  return (
    <>
      {trigger && cloneElement(trigger, getReferenceProps({ ...trigger.props, ref: triggerRef }))}
      <Panel
        panel={panel}
        modal={modal}
        returnFocus={returnFocus}
        initialFocus={initialFocus}
        className={`richkit-popover ${className}`}
        {...getFloatingProps({ 'aria-label': label })}
      >
        {typeof children === 'function' ? children(() => panel.context.onOpenChange(false)) : children}
      </Panel>
    </>
  )
})
