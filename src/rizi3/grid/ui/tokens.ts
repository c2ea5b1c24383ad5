import { watchTheme } from '../../ui/theme.ts'

/** The grid's sizes, in CSS pixels. */
export const SIZE = {
  colWidth: 180,
  minColWidth: 60,
  rowHeight: 36,
  headerHeight: 36,
  /** Room beside a cell's content, and above and below it. */
  paddingL: 10,
  paddingNormal: 8,
  paddingSmall: 4,
  gapSmall: 4,
  gapNormal: 8,
  fontSizeBody: 14,
  fontSizeDetail: 12,
  bodyLineHeight: 20,
  headerLineHeight: 20,
  /** Makes a pill of any tag. */
  radiusCircle: 100,
} as const

/** The theme's font, which canvas text can't take from the style sheet. */
export const FONT_FAMILY =
  'system-ui, -apple-system, "Segoe UI", Roboto, "PingFang SC", "Hiragino Sans", "Microsoft YaHei", "Yu Gothic UI", "Noto Sans CJK SC", sans-serif'

/** The grid's colours and the variables of the theme that they come from. */
const COLOURS = {
  textPrimary: '--ui-text',
  textSecondary: '--ui-text-quiet',
  textPlaceholder: '--ui-text-faint',
  /** Links and accents. */
  textBrand: '--ui-accent',
  /** Behind panels and editors. */
  surfacePrimary: '--ui-surface',
  surfaceHover: '--ui-hover',
  /** Selected cells. */
  surfaceActiveSecondary: '--ui-accent-soft',
  borderLinePrimary: '--ui-line',
  /** The track behind a progress bar. */
  backgroundFourth: '--ui-pressed',
  scrollbarColor: '--ui-line-strong',
} as const

export type GridTokens = Readonly<Record<keyof typeof COLOURS, string>>

let tokens: GridTokens | undefined
watchTheme(() => {
  tokens = undefined
})

/** The colours of the theme that the page shows now, in a form that a canvas can draw with. */
export function getTokens(): GridTokens {
  if (tokens) return tokens
  const themed = document.querySelector('[data-richkit-theme]')
  const style = getComputedStyle(themed ?? document.documentElement)
  const read = Object.entries(COLOURS).map(([name, variable]) => [
    name,
    style.getPropertyValue(variable).trim(),
  ])
  const current = Object.fromEntries(read) as GridTokens
  // Before the theme is there, nothing is worth keeping.
  if (themed) tokens = current
  return current
}

/** Whether fingers are the way to use this page. */
export function isCoarsePointer(): boolean {
  return typeof matchMedia === 'function' && matchMedia('(hover: none) and (pointer: coarse)').matches
}
