import { useTranslate } from '../../shell/i18n.ts'
import { Swatch, SwatchGrid } from '../../ui/controls/Swatch.tsx'
import { useMenu } from '../../ui/menu/menuState.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import colorStyles from './colors.css?inline'
import { CELL_BACKGROUND_COLORS, type PaletteColor, sameColor } from './palettes.ts'

addStyles(colorStyles)

interface CellBackgroundSwatchesProps {
  /** Undefined when several are selected. */
  currentColor: string | null | undefined
  onPick(value: string | null): void
}

/** The background colours of table cells, in a menu that closes after a pick. */
export function CellBackgroundSwatches({ currentColor, onPick }: CellBackgroundSwatchesProps) {
  const translate = useTranslate()
  const menu = useMenu()
  const isKnown = CELL_BACKGROUND_COLORS.some(({ value }) => sameColor(value, currentColor ?? null))
  return (
    <ColorSection
      label={translate('memo.table.color.picker.title')}
      kind="background"
      colors={CELL_BACKGROUND_COLORS}
      current={isKnown ? currentColor : null}
      onPick={value => {
        onPick(value)
        menu.closeAll()
      }}
    />
  )
}

interface ColorSectionProps {
  label: string
  kind: 'text' | 'background'
  colors: readonly PaletteColor[]
  /** Undefined marks none as chosen, as where several colours are selected. */
  current: string | null | undefined
  onPick(value: string | null): void
}

/** A heading and its colours. */
export function ColorSection({ label, kind, colors, current, onPick }: ColorSectionProps) {
  const translate = useTranslate()
  return (
    <section className="memo-colors">
      <h3>{label}</h3>
      <SwatchGrid aria-label={label}>
        {colors.map(color => (
          <Swatch
            key={color.value}
            kind={kind}
            color={color.value}
            border={color.border}
            selected={current !== undefined && sameColor(color.value, current)}
            label={translate(color.label)}
            onClick={() => onPick(color.value)}
          />
        ))}
      </SwatchGrid>
    </section>
  )
}
