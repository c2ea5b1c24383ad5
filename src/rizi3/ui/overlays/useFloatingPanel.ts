import {
  autoUpdate,
  flip,
  offset,
  type Placement,
  shift,
  size,
  useDismiss,
  useFloating,
  useFloatingNodeId,
} from '@floating-ui/react'
import { useLayoutEffect, useState } from 'react'
import { useIsPhone } from '../useMediaQuery.ts'

/** What a panel stands beside: an element, or a place such as a selection or the pointer. */
export type Anchor = Element | { getBoundingClientRect(): DOMRect; contextElement?: Element }

export interface FloatingPanelOptions {
  /** Given when the panel is opened from outside. */
  open?: boolean
  onOpenChange?(open: boolean): void
  placement?: Placement
  /** In place of the trigger. */
  anchor?: Anchor | null
  /** The anchor is a button, which closes the panel with a second press. */
  isAnchorTrigger?: boolean
  /** Space between the panel and what it stands beside, in px. */
  gutter?: number
  /** Moves the panel along the edge it stands at, in px. */
  shift?: number
  /** Escape closes this panel and what it was opened from. */
  escapeClosesAll?: boolean
}

/** The least distance to the edges of the window, in px. */
const PADDING = 8

/** Opens a panel beside its trigger or anchor and keeps it there, inside the window. */
export function useFloatingPanel({
  open: openFromOutside,
  onOpenChange,
  placement = 'bottom-start',
  anchor,
  isAnchorTrigger = false,
  gutter = 4,
  shift: alignmentAxis = 0,
  escapeClosesAll = false,
}: FloatingPanelOptions) {
  const [openByItself, setOpenByItself] = useState(false)
  const open = openFromOutside ?? openByItself
  const nodeId = useFloatingNodeId()
  const isSheet = useIsPhone()
  /** Where it has been shown: it stays there while a search makes its content shorter. */
  const [side, setSide] = useState<Placement>()

  const floating = useFloating({
    nodeId,
    open,
    onOpenChange(next) {
      setOpenByItself(next)
      onOpenChange?.(next)
    },
    placement: side ?? placement,
    strategy: 'fixed',
    // A place in the text moves without a scroll or resize when a colleague adds a line above.
    whileElementsMounted: (reference, floating, update) =>
      autoUpdate(reference, floating, update, { animationFrame: !(reference instanceof Element) }),
    middleware: [
      offset({ mainAxis: gutter, alignmentAxis }),
      flip({ padding: PADDING, fallbackAxisSideDirection: /^(left|right)/.test(placement) ? 'end' : 'none' }),
      shift({ padding: PADDING }),
      size({
        padding: PADDING,
        apply: ({ availableHeight, elements }) =>
          elements.floating.style.setProperty('--ui-room', `${Math.floor(availableHeight)}px`),
      }),
    ],
  })

  const shownSide = floating.isPositioned ? floating.placement : undefined
  useLayoutEffect(() => setSide(shownSide), [shownSide])

  const { setPositionReference } = floating.refs
  useLayoutEffect(() => {
    if (anchor) setPositionReference(anchor)
  }, [anchor, setPositionReference])

  const { context } = floating
  const dismissal = useDismiss(context, {
    bubbles: { escapeKey: escapeClosesAll },
    // Floating UI takes a press inside a shadow root for one on a foreign element and leaves the panel open, so the
    // decision falls here. Presses inside panels that belong to this one don't come this far.
    outsidePress(event) {
      const button = anchor && 'contextElement' in anchor ? anchor.contextElement : anchor
      const trigger = isAnchorTrigger ? button : context.refs.domReference.current
      if (!isSheet && !(trigger instanceof Element && event.composedPath().includes(trigger))) {
        context.onOpenChange(false, event, 'outside-press')
      }
      return false
    },
  })

  return { ...floating, nodeId, open, isSheet, dismissal }
}

export type FloatingPanel = ReturnType<typeof useFloatingPanel>
