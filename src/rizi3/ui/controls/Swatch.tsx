import { Ban } from 'lucide-react'
import type { ComponentProps, CSSProperties } from 'react'
import { Icon } from '../Icon.tsx'
import { addStyles } from '../styleRoot.ts'
import swatchStyles from './Swatch.css?inline'

addStyles(swatchStyles)

type SwatchProps = Omit<ComponentProps<'button'>, 'color'> & {
  kind: 'text' | 'background'
  /** A CSS colour, as it is stored; null for the button that removes the colour. */
  color: string | null
  /** What a text colour stands on, where the button sets both. */
  ground?: string | null
  /** The colour of its border, in place of the usual line. */
  border?: string
  selected: boolean
  /** The colour's name, for screen readers. */
  label: string
}

/** A button for one colour of text or ground, shown as the document shows it in the current theme. */
export function Swatch({
  kind,
  color,
  ground = kind === 'background' ? color : null,
  border,
  selected,
  label,
  className = '',
  ...props
}: SwatchProps) {
  const colors = { '--swatch': color, '--swatch-ground': ground, '--swatch-border': border }
  return (
    <button
      type="button"
      className={`richkit-swatch ${className}`}
      data-kind={color ? kind : undefined}
      data-ground={ground ? '' : undefined}
      aria-label={label}
      title={label}
      aria-pressed={selected}
      style={color ? (colors as CSSProperties) : undefined}
      {...props}
    >
      {kind === 'text' ? 'A' : !color && <Icon icon={Ban} size={14} />}
    </button>
  )
}

/** Swatches in rows of eight. */
export function SwatchGrid(props: ComponentProps<'div'>) {
  // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be a grid in every browser
  return <div role="group" className="richkit-swatches" {...props} />
}
