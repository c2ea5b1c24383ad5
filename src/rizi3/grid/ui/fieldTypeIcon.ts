import { specOf } from '../core/index.ts'
import { getTokens } from './tokens.ts'

type IconTint = 'primary' | 'secondary' | 'placeholder' | 'inherit'

/** The icon of a field type as SVG text; undefined for a type without one. */
export function fieldTypeIcon(key: string, tint: IconTint = 'secondary'): string | undefined {
  const drawing = specOf(key).icon
  if (!drawing) return undefined
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 18 18" width="18" height="18" fill="none" stroke="${colourOf(tint)}" stroke-width="1.35" stroke-linecap="round" stroke-linejoin="round"><path d="${drawing}"/></svg>`
}

/** Moves an icon up inside its box, to the height of the header's text. */
export function shiftIconViewBox(svg: string): string {
  return svg.replace(/viewBox="([-\d.]+) ([-\d.]+) ([-\d.]+) ([-\d.]+)"/, (_whole, x, y, width, height) => {
    const shifted = Number((Number(y) + 0.75 * (Number(width) / 18)).toFixed(4))
    return `viewBox="${x} ${shifted} ${width} ${height}"`
  })
}

function colourOf(tint: IconTint): string {
  if (tint === 'inherit') return 'currentColor'
  const { textPrimary, textPlaceholder, textSecondary } = getTokens()
  return tint === 'primary' ? textPrimary : tint === 'placeholder' ? textPlaceholder : textSecondary
}
