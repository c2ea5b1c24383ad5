import type { TextKey } from '../../shell/i18n.ts'

/** A colour to choose, as it is stored; null removes it. */
export interface PaletteColor {
  value: string | null
  label: TextKey
  /** Of its swatch: pale colours need one that is a little stronger. */
  border?: string
}

const color = (value: string | null, label: TextKey, border?: string): PaletteColor => ({
  value,
  label,
  border,
})

/** The colours of cells: eight pale ones, then the same stronger. */
export const CELL_BACKGROUND_COLORS: readonly PaletteColor[] = [
  color(null, 'memo.color.none'),
  color('#F6F6F7', 'memo.color.light.gray', '#EAEAEC'),
  color('#FDEFEF', 'memo.color.light.red', '#FCD3D3'),
  color('#FAF3E8', 'memo.color.light.orange', '#F9DCB2'),
  color('#FFFCCA', 'memo.color.light.yellow', '#E9EAAE'),
  color('#EBF8E7', 'memo.color.light.green', '#BEEBB0'),
  color('#E3EAFD', 'memo.color.light.blue', '#C9D4F1'),
  color('#F3EFFF', 'memo.color.light.purple', '#E8D6FF'),
  color('#E5E6E8', 'memo.color.gray', '#E0E0E0'),
  color('#BCBFC4', 'memo.color.dark.gray', '#B6BBC3'),
  color('#F1C1BE', 'memo.color.red', '#FCA5A0'),
  color('#F8DEBB', 'memo.color.orange', '#ECCAA0'),
  color('#FCF6A6', 'memo.color.yellow', '#FBE958'),
  color('#CFEFC5', 'memo.color.green', '#A7E790'),
  color('#D2DDFB', 'memo.color.blue', '#A6BBFA'),
  color('#D9CAF8', 'memo.color.purple', '#BFA7F5'),
]

/** The first is the text's own colour. */
export const PANEL_TEXT_COLORS: readonly PaletteColor[] = [
  color(null, 'memo.color.default'),
  color('#8F959E', 'memo.color.gray'),
  color('#D83931', 'memo.color.red'),
  color('#C25705', 'memo.color.orange'),
  color('#A87B00', 'memo.color.yellow'),
  color('#2E8B3D', 'memo.color.green'),
  color('#245BDB', 'memo.color.blue'),
  color('#6425D0', 'memo.color.purple'),
]

export const PANEL_HIGHLIGHT_COLORS = CELL_BACKGROUND_COLORS

/** Colours that differ only in how they are written are the same: browsers rewrite "#D83931" in a style. */
export function sameColor(one: string | null, other: string | null): boolean {
  return hexOf(one) === hexOf(other)
}

function hexOf(color: string | null): string | undefined {
  const parts = color?.match(/^rgb\((\d+), (\d+), (\d+)\)$/)?.slice(1)
  if (!parts) return color?.toLowerCase()
  return `#${parts.map(part => Number(part).toString(16).padStart(2, '0')).join('')}`
}
