import { getTokens } from './tokens.ts'

type IconTint = 'primary' | 'secondary' | 'placeholder' | 'inherit'

/** The icons of the field types, drawn in strokes on a field of 18 by 18. */
const DRAWINGS: Readonly<Record<string, string>> = {
  SINGLE_LINE_TEXT: 'M4 5.2V3.8h10v1.4M9 3.8v10.4M7.2 14.2h3.6',
  NUMBER: 'M7 3.2 5.6 14.8M12.4 3.2 11 14.8M3.6 6.8h11.2M3.2 11.2h11.2',
  SINGLE_SELECT: 'M9 2.8a6.2 6.2 0 1 0 0 12.4A6.2 6.2 0 0 0 9 2.8M6.4 7.9 9 10.5l2.6-2.6',
  MULTI_SELECT:
    'M8.4 5h6.6M8.4 9.4H15M8.4 13.8H15M2.8 4.9l1.1 1.2 2-2.4M2.8 9.3l1.1 1.2 2-2.4M2.8 13.7l1.1 1.2 2-2.4',
  DATE: 'M3.2 4.4h11.6v10.4H3.2zM3.2 7.8h11.6M6.2 2.6v3.2M11.8 2.6v3.2',
  CHECKBOX: 'M3.4 3.4h11.2v11.2H3.4zM6 9.1l2.1 2.1L12.1 7',
  USER: 'M9 8.8a3 3 0 1 0 0-6 3 3 0 0 0 0 6M3.4 15.2c.4-2.7 2.6-4 5.6-4s5.2 1.3 5.6 4',
  URL: 'M7.5 10.5a2.9 2.9 0 0 0 4.1 0l2.6-2.6a2.9 2.9 0 0 0-4.1-4.1l-1 1M10.5 7.5a2.9 2.9 0 0 0-4.1 0l-2.6 2.6a2.9 2.9 0 0 0 4.1 4.1l1-1',
  ATTACHMENT:
    'm14.8 8.4-5.5 5.5a3.3 3.3 0 0 1-4.7-4.7l5.7-5.7a2.2 2.2 0 0 1 3.1 3.1l-5.6 5.6a1.1 1.1 0 0 1-1.6-1.6l5-5',
  LINK: 'M3 3.4h5v4.2H3zM10 10.4h5v4.2h-5zM10.6 5.5h1.9v2.3M7.4 12.5H5.5v-2.3',
  LOOKUP: 'M3 4h12M3 8h4M3 12h3M11.2 7.6a3 3 0 1 0 0 6 3 3 0 0 0 0-6M13.4 12.8l2 2',
  ROLLUP: 'M13.4 5.2V3.4H4.8L9 9l-4.2 5.6h8.6v-1.8',
  FORMULA:
    'M9.2 3.4c-1.9-.7-2.9.2-3.2 2L4.9 12.8c-.3 1.7-1.1 2.4-2.5 1.9M3.9 7.4h4.4M9.9 9l4.6 5.4M14.5 9l-4.6 5.4',
}

/** The icon of a field type as SVG text; undefined for a type without one. */
export function fieldTypeIcon(key: string, tint: IconTint = 'secondary'): string | undefined {
  const drawing = DRAWINGS[key]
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
