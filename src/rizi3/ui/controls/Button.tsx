import type { ComponentProps, ReactNode } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '../overlays/Tooltip.tsx'
import { addStyles } from '../styleRoot.ts'
import buttonStyles from './Button.css?inline'
import { ShortcutKeyList } from './ShortcutKeyList.tsx'

addStyles(buttonStyles)

export type ButtonProps = ComponentProps<'button'> & {
  tooltip?: ReactNode
  showTooltip?: boolean
  /** Shown in the tooltip, such as "mod+shift+h". */
  shortcutKeys?: string
  'data-style'?: 'primary' | 'ghost'
  'data-size'?: 'small'
  'data-active-state'?: 'on' | 'off'
}

/** A button. Its look follows its data attributes and the class "is-destructive". */
export function Button({ className, tooltip, showTooltip = true, shortcutKeys, ...props }: ButtonProps) {
  const button = (
    <button
      type="button"
      className={className ? `richkit-button ${className}` : 'richkit-button'}
      {...props}
    />
  )
  if (!tooltip || !showTooltip) return button
  const isOpenElsewhere = props['aria-expanded'] === true || props['aria-expanded'] === 'true'
  return (
    <Tooltip delay={200} open={isOpenElsewhere ? false : undefined}>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>
        {tooltip}
        {shortcutKeys && <ShortcutKeyList shortcutKeys={shortcutKeys} />}
      </TooltipContent>
    </Tooltip>
  )
}
