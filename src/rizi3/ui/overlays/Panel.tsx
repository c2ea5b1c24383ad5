import { FloatingFocusManager, FloatingNode, FloatingPortal, useMergeRefs } from '@floating-ui/react'
import { type ComponentProps, useLayoutEffect, useRef } from 'react'
import { focusedElement } from '../controls/focusedElement.ts'
import { addStyles } from '../styleRoot.ts'
import { overlayLayer } from './overlayLayer.ts'
import panelStyles from './Panel.css?inline'
import { Sheet } from './Sheet.tsx'
import type { FloatingPanel } from './useFloatingPanel.ts'

addStyles(panelStyles)

export interface PanelFocus {
  /** The rest of the page can't be reached while it is open. Always so on a phone. */
  modal?: boolean
  /** Whether the focus goes back to where it was once the panel closes. */
  returnFocus?: boolean
  /** Where the focus goes: the first place that takes it, or the panel itself. */
  initialFocus?: 'first' | 'panel'
}

type PanelProps = ComponentProps<'div'> & PanelFocus & { panel: FloatingPanel }

/** The box of a menu or popover: beside its anchor, or a sheet at phone size. */
export function Panel({ panel, ...props }: PanelProps) {
  return <FloatingNode id={panel.nodeId}>{panel.open && <OpenPanel panel={panel} {...props} />}</FloatingNode>
}

function OpenPanel({
  panel,
  modal = false,
  returnFocus = true,
  initialFocus = 'first',
  ref,
  className = '',
  style,
  ...props
}: PanelProps) {
  const { context, isSheet } = panel
  const mergedRef = useMergeRefs([panel.refs.setFloating, ref])
  const focusedBefore = useRef<HTMLElement | null>(null)
  useLayoutEffect(() => {
    focusedBefore.current = focusedElement() ?? (context.refs.domReference.current as HTMLElement | null)
    return () => {
      if (focusedBefore.current?.isConnected) return
      // What was done in the panel has replaced it. The panel's button is still there.
      const anchor = context.refs.reference.current
      focusedBefore.current = (
        anchor instanceof Element ? anchor : anchor?.contextElement
      ) as HTMLElement | null
    }
  }, [context.refs])

  const box = (
    <FloatingFocusManager
      context={context}
      modal={modal || isSheet}
      initialFocus={initialFocus === 'first' ? 0 : panel.refs.floating}
      returnFocus={returnFocus && focusedBefore}
    >
      <div
        ref={mergedRef}
        className={`richkit-panel ${className}`}
        data-side={context.placement.split('-')[0]}
        style={isSheet ? style : { ...panel.floatingStyles, ...style }}
        onFocusCapture={event => {
          // A menu that opened this panel gives the focus back first.
          focusedBefore.current ??= event.relatedTarget as HTMLElement | null
        }}
        {...props}
      />
    </FloatingFocusManager>
  )
  return (
    <FloatingPortal root={overlayLayer()}>
      {isSheet ? <Sheet onClose={() => context.onOpenChange(false)}>{box}</Sheet> : box}
    </FloatingPortal>
  )
}
