import { isDark } from '../../ui/theme.ts'

/** Whether fingers are the way to use this page. */
export function isCoarsePointer(): boolean {
  return typeof matchMedia === 'function' && matchMedia('(hover: none) and (pointer: coarse)').matches
}

const isTouched = isCoarsePointer()

/** The grid's sizes, in CSS pixels. Fingers need higher rows, and iOS zooms into fields with text below 16 px. */
export const SIZE = {
  colWidth: 180,
  minColWidth: 80,
  addColumnWidth: 44,
  rowHeight: isTouched ? 44 : 36,
  headerHeight: isTouched ? 44 : 36,
  /** Room beside a cell's content, and above and below it. */
  paddingL: 12,
  paddingNormal: isTouched ? 10 : 8,
  paddingSmall: 4,
  gapSmall: 6,
  gapNormal: 8,
  fontSizeBody: isTouched ? 16 : 14,
  fontSizeDetail: 12,
  bodyLineHeight: isTouched ? 24 : 20,
  headerLineHeight: isTouched ? 24 : 20,
  /** Makes a pill of a tag. */
  radiusCircle: isTouched ? 12 : 11,
  typeIcon: isTouched ? 18 : 16,
  urlIcon: 14,
  avatar: 20,
  checkbox: 16,
} as const

/**
 * The most that a table may take of the page's height: so many rows, or what can be seen at once. Browsers draw nothing on a
 * canvas that is some ten thousand pixels high.
 */
export function mostHeight(maxRows?: number): number {
  if (maxRows) return SIZE.headerHeight + maxRows * SIZE.rowHeight
  const visible = Math.min(innerHeight, screen.height)
  return Math.max(visible - 3 * SIZE.headerHeight, 6 * SIZE.rowHeight)
}

/** How high a table with so many rows is, with what adds one. */
export function heightOfTable(rowCount: number, isReadonly: boolean, maxRows?: number): number {
  const height = Math.min(SIZE.headerHeight + rowCount * SIZE.rowHeight, mostHeight(maxRows))
  return height + (isReadonly ? 0 : SIZE.rowHeight)
}

/** The theme's font, which a canvas can't take from the style sheet. */
export const FONT_FAMILY =
  'system-ui, -apple-system, "Segoe UI", Roboto, "PingFang SC", "Hiragino Sans", "Microsoft YaHei", "Yu Gothic UI", "Noto Sans CJK SC", sans-serif'

/** The canvas's colours, light and dark. It has many lines, so they are fainter than those of the page, and opaque. */
const COLOURS = {
  textPrimary: ['#1f2329', '#e8eaed'],
  textSecondary: ['#646a73', '#a7adb7'],
  textPlaceholder: ['#72777f', '#8a919c'],
  /** Links, accents and the frame of the selection. */
  textBrand: ['#005eff', '#76a9ff'],
  surfacePrimary: ['#ffffff', '#1a1b1e'],
  surfaceHover: ['rgba(31,35,41,0.04)', 'rgba(255,255,255,0.05)'],
  /** Selected cells. */
  surfaceActiveSecondary: ['rgba(0,94,255,0.09)', 'rgba(118,169,255,0.17)'],
  borderLinePrimary: ['#e6e7e9', '#333539'],
  /** The track behind a progress bar. */
  backgroundFourth: ['#eeeeef', '#2c2d30'],
  scrollbarColor: ['#8f959e', '#7c838e'],
  /** The tick on a checked box. */
  onBrand: ['#ffffff', '#0a1c3d'],
} as const

type GridTokens = Readonly<Record<keyof typeof COLOURS, string>>

const themed = (side: 0 | 1) =>
  Object.fromEntries(Object.entries(COLOURS).map(([name, colours]) => [name, colours[side]])) as GridTokens
const THEMES = [themed(0), themed(1)]

/** The colours of the theme that the page shows now. */
export function getTokens(): GridTokens {
  return THEMES[isDark() ? 1 : 0]
}
