import type { TextKey } from '../../shell/i18n.ts'

/** A colour to choose, as it is stored; null removes it. */
export interface PaletteColor {
  value: string | null
  label: TextKey
}

const color = (value: string | null, label: TextKey): PaletteColor => ({ value, label })

/** The colours of cells: eight pale ones, then the same stronger. */
export const CELL_BACKGROUND_COLORS: readonly PaletteColor[] = [
  color(null, 'memo.color.none'),
  color('#F6F6F7', 'memo.color.gray'),
  color('#FDEFEF', 'memo.color.red'),
  color('#FAF3E8', 'memo.color.orange'),
  color('#FFFCCA', 'memo.color.yellow'),
  color('#EBF8E7', 'memo.color.green'),
  color('#E3EAFD', 'memo.color.blue'),
  color('#F3EFFF', 'memo.color.purple'),
  color('#E5E6E8', 'memo.color.gray'),
  color('#BCBFC4', 'memo.color.gray'),
  color('#F1C1BE', 'memo.color.red'),
  color('#F8DEBB', 'memo.color.orange'),
  color('#FCF6A6', 'memo.color.yellow'),
  color('#CFEFC5', 'memo.color.green'),
  color('#D2DDFB', 'memo.color.blue'),
  color('#D9CAF8', 'memo.color.purple'),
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

/** Colours that differ in the case of their letters are the same. */
export function sameColor(one: string | null, other: string | null): boolean {
  return one?.toLowerCase() === other?.toLowerCase()
}
