import { type ComponentProps, useId } from 'react'
import { addStyles } from '../styleRoot.ts'
import fieldStyles from './field.css?inline'

addStyles(fieldStyles)

type TextFieldProps = ComponentProps<'input'> & {
  label: string
  /** The label is only read out; the placeholder tells the eye. */
  hideLabel?: boolean
  /** What is wrong with the text. */
  error?: string
}

/** One line of text with its label. */
export function TextField({ label, hideLabel = false, error, className = '', ...props }: TextFieldProps) {
  const id = useId()
  return (
    <div className={`richkit-field ${className}`}>
      {!hideLabel && <label htmlFor={id}>{label}</label>}
      <input
        id={id}
        type="text"
        className="richkit-input"
        aria-label={hideLabel ? label : undefined}
        aria-invalid={error ? true : undefined}
        aria-describedby={error && `${id}-error`}
        {...props}
      />
      {error && (
        <p id={`${id}-error`} className="richkit-field-error">
          {error}
        </p>
      )}
    </div>
  )
}
