import { FloatingArrow, FloatingDelayGroup, FloatingPortal, useMergeRefs } from '@floating-ui/react'
import {
  type ComponentProps,
  cloneElement,
  createContext,
  isValidElement,
  type ReactNode,
  type Ref,
  useContext,
} from 'react'
import { addStyles } from '../styleRoot.ts'
import { overlayLayer } from './overlayLayer.ts'
import tooltipStyles from './Tooltip.css?inline'
import { type TooltipOptions, type TooltipState, useTooltipState } from './useTooltipState.ts'

addStyles(tooltipStyles)

const TooltipContext = createContext<TooltipState | null>(null)

function useTooltip(): TooltipState {
  const state = useContext(TooltipContext)
  if (!state) throw new Error('Tooltip components must be wrapped in <TooltipProvider />')
  return state
}

type TooltipProps = TooltipOptions & {
  children: ReactNode
  /** Tooltips inside share their delay: once one was shown, the next ones come at once. */
  useDelayGroup?: boolean
  timeout?: number
}

/** A short text about the element that the mouse rests on or that has the focus. */
export function Tooltip({ children, useDelayGroup = false, timeout, ...options }: TooltipProps) {
  const state = useTooltipState(options)
  return (
    <TooltipContext value={state}>
      {useDelayGroup ? (
        <FloatingDelayGroup
          delay={{ open: options.delay ?? 0, close: options.closeDelay ?? 0 }}
          timeoutMs={timeout}
        >
          {children}
        </FloatingDelayGroup>
      ) : (
        children
      )}
    </TooltipContext>
  )
}

type TriggerProps = ComponentProps<'button'> & {
  /** The only child is the trigger itself, in place of a button around it. */
  asChild?: boolean
}

export function TooltipTrigger({ children, asChild = false, ref, ...props }: TriggerProps) {
  const tooltip = useTooltip()
  const only = asChild && isValidElement<ComponentProps<'button'>>(children) ? children : null
  const mergedRef = useMergeRefs([
    tooltip.refs.setReference,
    ref as Ref<Element>,
    only?.props.ref as Ref<Element>,
  ])
  const state = { 'data-tooltip-state': tooltip.open ? 'open' : 'closed' }
  if (only) {
    return cloneElement(
      only,
      tooltip.getReferenceProps({ ...props, ...only.props, ref: mergedRef, ...state }) as object,
    )
  }
  return (
    <button type="button" ref={mergedRef} {...state} {...tooltip.getReferenceProps(props)}>
      {children}
    </button>
  )
}

type ContentProps = ComponentProps<'div'> & {
  portal?: boolean
  portalProps?: Partial<ComponentProps<typeof FloatingPortal>>
}

export function TooltipContent({ children, style, ref, portal = true, portalProps, ...props }: ContentProps) {
  const tooltip = useTooltip()
  const mergedRef = useMergeRefs([tooltip.refs.setFloating, ref])
  if (!tooltip.open) return null
  const box = (
    <div
      ref={mergedRef}
      className={tooltip.showArrow ? 'richkit-tooltip richkit-tooltip--with-arrow' : 'richkit-tooltip'}
      style={{ ...tooltip.floatingStyles, ...style }}
      {...tooltip.getFloatingProps(props)}
    >
      {children}
      {tooltip.showArrow && (
        <FloatingArrow
          ref={tooltip.arrowRef}
          context={tooltip.context}
          width={10}
          height={5}
          fill="var(--ui-tooltip)"
        />
      )}
    </div>
  )
  if (!portal) return box
  return (
    <FloatingPortal root={overlayLayer()} {...portalProps}>
      {box}
    </FloatingPortal>
  )
}
