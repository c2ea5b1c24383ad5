import { ChevronDown } from 'lucide-react'
import { type ComponentProps, useId } from 'react'
import { Icon } from '../Icon.tsx'
import { addStyles } from '../styleRoot.ts'
import fieldStyles from './field.css?inline'

addStyles(fieldStyles)

type SelectProps = ComponentProps<'select'> & { label: string; hideLabel?: boolean }

/** A choice from a short list of `option` elements. The list is the system's own, on phones as well. */
export function Select({ label, hideLabel = false, className = '', ...props }: SelectProps) {
  const id = useId()
  return (
    <div className={`richkit-field ${className}`}>
      {!hideLabel && <label htmlFor={id}>{label}</label>}
      <div className="richkit-select">
        <select id={id} className="richkit-input" aria-label={hideLabel ? label : undefined} {...props} />
        <Icon icon={ChevronDown} size={16} />
      </div>
    </div>
  )
}
