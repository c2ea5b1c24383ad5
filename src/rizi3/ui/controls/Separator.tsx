import type { ComponentProps } from 'react'
import { addStyles } from '../styleRoot.ts'
import separatorStyles from './Separator.css?inline'

addStyles(separatorStyles)

type SeparatorProps = ComponentProps<'div'> & {
  /** Only for the eye. */
  decorative?: boolean
  orientation?: 'vertical' | 'horizontal'
}

/** A thin line between groups of controls. */
export function Separator({
  decorative,
  orientation = 'vertical',
  className = '',
  ...props
}: SeparatorProps) {
  const role = decorative
    ? { role: 'none' }
    : { role: 'separator', 'aria-orientation': orientation === 'vertical' ? orientation : undefined }
  return (
    <div className={`richkit-separator ${className}`} data-orientation={orientation} {...role} {...props} />
  )
}
