import {
  autoUpdate,
  FloatingPortal,
  flip,
  hide,
  offset,
  type Placement,
  shift,
  size,
  useFloating,
  useMergeRefs,
} from '@floating-ui/react'
import { type ComponentProps, useLayoutEffect, useState } from 'react'
import { addStyles } from '../styleRoot.ts'
import { overlayLayer } from './overlayLayer.ts'
import panelStyles from './Panel.css?inline'
import type { Anchor } from './useFloatingPanel.ts'

addStyles(panelStyles)

export type FloatingBoxProps = ComponentProps<'div'> & {
  anchor: Anchor
  placement?: Placement
  /** Space between the box and its anchor, in px. */
  gutter?: number
  /** Calls `moved` when the anchor may have moved without a scroll or resize. Returns its unsubscribe function. */
  subscribe?(moved: () => void): () => void
}

/**
 * Floats beside an anchor and leaves the focus where it is: lists that follow the caret, toolbars above a selection.
 * It stays on the side on which it opened as long as there is room, and hides when its anchor scrolls out of sight.
 */
export function FloatingBox({
  anchor,
  placement = 'bottom-start',
  gutter = 4,
  subscribe,
  ref,
  style,
  onMouseDown,
  ...props
}: FloatingBoxProps) {
  const [firstPlacement, setFirstPlacement] = useState<Placement>()
  const floating = useFloating({
    open: true,
    placement: firstPlacement ?? placement,
    strategy: 'fixed',
    whileElementsMounted: autoUpdate,
    middleware: [
      offset(gutter),
      flip({ padding: 8 }),
      shift({ padding: 8 }),
      size({
        padding: 8,
        apply: ({ availableHeight, elements }) =>
          elements.floating.style.setProperty('--ui-room', `${Math.floor(availableHeight)}px`),
      }),
      hide(),
    ],
  })
  const { refs, update, isPositioned, middlewareData } = floating

  const { setPositionReference } = refs
  useLayoutEffect(() => setPositionReference(anchor), [anchor, setPositionReference])
  useLayoutEffect(() => subscribe?.(update), [subscribe, update])
  useLayoutEffect(() => {
    if (isPositioned) setFirstPlacement(current => current ?? floating.placement)
  }, [isPositioned, floating.placement])

  const isHidden = !isPositioned || middlewareData.hide?.referenceHidden
  return (
    <FloatingPortal root={overlayLayer()}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus where it is */}
      <div
        ref={useMergeRefs([refs.setFloating, ref])}
        style={{ ...floating.floatingStyles, visibility: isHidden ? 'hidden' : undefined, ...style }}
        onMouseDown={event => {
          onMouseDown?.(event)
          if (!(event.target as Element).closest('input, textarea, select')) event.preventDefault()
        }}
        {...props}
      />
    </FloatingPortal>
  )
}
