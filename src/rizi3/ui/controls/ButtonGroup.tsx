import type { ComponentProps } from 'react'
import './Button.tsx'

type ButtonGroupProps = ComponentProps<'div'> & { orientation?: 'vertical' | 'horizontal' }

/** Buttons that belong together. */
export function ButtonGroup({ className, orientation = 'vertical', ...props }: ButtonGroupProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset doesn't lay its buttons out the same in every browser
    <div
      role="group"
      className={className ? `richkit-button-group ${className}` : 'richkit-button-group'}
      data-orientation={orientation}
      {...props}
    />
  )
}
