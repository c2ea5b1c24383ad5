import {
  arrow as arrowMiddleware,
  autoUpdate,
  flip,
  offset,
  type Placement,
  shift,
  useDelayGroup,
  useDismiss,
  useFloating,
  useFocus,
  useHover,
  useInteractions,
  useRole,
} from '@floating-ui/react'
import { useRef, useState } from 'react'

export interface TooltipOptions {
  initialOpen?: boolean
  placement?: Placement
  /** Shown or hidden from outside; hover and focus then do nothing. */
  open?: boolean
  onOpenChange?(open: boolean): void
  /** How long the mouse must rest on the trigger, in ms. */
  delay?: number
  closeDelay?: number
  arrow?: boolean
}

/** What a tooltip's trigger and its box share. */
export function useTooltipState({
  initialOpen = false,
  placement = 'top',
  open: openFromOutside,
  onOpenChange,
  delay = 600,
  closeDelay = 0,
  arrow = false,
}: TooltipOptions) {
  const [openByItself, setOpenByItself] = useState(initialOpen)
  const open = openFromOutside ?? openByItself
  const setOpen = onOpenChange ?? setOpenByItself
  const arrowRef = useRef<SVGSVGElement>(null)

  const floating = useFloating({
    placement,
    open,
    onOpenChange: setOpen,
    whileElementsMounted: autoUpdate,
    middleware: [
      offset(arrow ? 8 : 4),
      flip({ crossAxis: placement.includes('-'), fallbackAxisSideDirection: 'start', padding: 4 }),
      shift({ padding: 4 }),
      arrow && arrowMiddleware({ element: arrowRef }),
    ],
  })
  const { context } = floating
  const { isInstantPhase } = useDelayGroup(context)
  const enabled = openFromOutside === undefined
  const interactions = useInteractions([
    useHover(context, {
      enabled,
      mouseOnly: true,
      move: false,
      restMs: isInstantPhase ? 1 : delay,
      delay: { close: closeDelay },
    }),
    useFocus(context, { enabled }),
    useDismiss(context, { referencePress: true }),
    useRole(context, { role: 'tooltip' }),
  ])
  return { open, setOpen, arrowRef, showArrow: arrow, ...interactions, ...floating }
}

export type TooltipState = ReturnType<typeof useTooltipState>
