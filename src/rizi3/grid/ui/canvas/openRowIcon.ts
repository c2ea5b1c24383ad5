import { getTokens, isCoarsePointer, SIZE } from '../tokens.ts'

export const OPEN_ROW_ICON = 'grid-row-open'

const GLYPH = 14
const PILL_HEIGHT = 20
const PADDING = 6
const GLYPH_GAP = 4
/** Room for the shadow, on every side. */
const SHADOW = 4
const AREA_HEIGHT = 24
const FONT = "system-ui, -apple-system, 'PingFang SC', 'Microsoft YaHei', sans-serif"

/** The width of a label whose font the canvas hasn't measured: East Asian letters are square. */
export function estimateLabelWidth(label: string): number {
  return [...label].reduce((width, letter) => width + (letter.codePointAt(0)! > 11904 ? 12 : 6.8), 0)
}

/** The pill in a row's first cell that opens the row's details. */
export function openRowIcon(label: string) {
  const isTouched = isCoarsePointer()
  const { surfacePrimary, borderLinePrimary, textSecondary } = getTokens()
  const glyphRoom = isTouched ? 0 : GLYPH + GLYPH_GAP
  const pillWidth = PADDING + glyphRoom + Math.ceil(estimateLabelWidth(label)) + PADDING
  const [width, height] = [pillWidth + 2 * SHADOW, AREA_HEIGHT + 2 * SHADOW]
  const top = SHADOW + (AREA_HEIGHT - PILL_HEIGHT) / 2
  const glyph = isTouched
    ? ''
    : `<g transform="translate(${SHADOW + PADDING} ${top + (PILL_HEIGHT - GLYPH) / 2})" fill="none" stroke="${textSecondary}" stroke-width="1.02"><rect x="1.75" y="2.25" width="10.5" height="9.5" rx="1.5"/><path d="M8.75 2.25v9.5"/></g>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"><defs><filter id="orb" x="-20%" y="-40%" width="140%" height="180%"><feDropShadow dx="0" dy="0" stdDeviation="2" flood-color="#000" flood-opacity="0.08"/></filter></defs><rect x="${SHADOW + 0.5}" y="${top + 0.5}" width="${pillWidth - 1}" height="${PILL_HEIGHT - 1}" rx="5" fill="${surfacePrimary}" stroke="${borderLinePrimary}" filter="url(#orb)"/>${glyph}<text x="${SHADOW + PADDING + glyphRoom}" y="${top + PILL_HEIGHT / 2}" dominant-baseline="central" font-family="${FONT}" font-size="${SIZE.fontSizeDetail}" fill="${textSecondary}">${escapeSvgText(label)}</text></svg>`
  return {
    type: 'svg' as const,
    svg,
    name: OPEN_ROW_ICON,
    funcType: OPEN_ROW_ICON,
    width,
    height,
    positionType: 'right' as const,
    marginRight: Math.max(0, SIZE.gapSmall - SHADOW),
    visibleTime: isTouched ? ('always' as const) : ('mouseenter_cell' as const),
    cursor: 'pointer',
  }
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
const escapeSvgText = (text: string) => text.replace(/[&<>]/g, sign => ENTITIES[sign])
