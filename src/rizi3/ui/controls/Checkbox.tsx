import type { ComponentProps, ReactNode } from 'react'
import { addStyles } from '../styleRoot.ts'
import checkboxStyles from './Checkbox.css?inline'

addStyles(checkboxStyles)

type CheckboxProps = ComponentProps<'input'> & { type?: 'checkbox' | 'radio'; children: ReactNode }

/** A box to tick with its label; with the type "radio", one of several that share a `name`. */
export function Checkbox({ type = 'checkbox', children, className = '', ...props }: CheckboxProps) {
  return (
    <label className={`richkit-checkbox ${className}`} data-disabled={props.disabled || undefined}>
      <input type={type} {...props} />
      <span>{children}</span>
    </label>
  )
}
