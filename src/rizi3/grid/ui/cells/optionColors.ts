import { isDark } from '../../../ui/theme.ts'
import type { GridOption } from '../../core/index.ts'

interface TagColors {
  /** The ground of the tag. */
  panel: string
  text: string
}

/** The option colours by name, light and dark. */
const PALETTE = {
  gray: ['#e9eaec', '#4b5058', '#3a3d42', '#d0d4da'],
  brown: ['#ece0d9', '#6b4a35', '#46382f', '#e2c7b5'],
  orange: ['#fce3cf', '#8a4500', '#4d3420', '#f7c08f'],
  yellow: ['#faeab0', '#6b5000', '#463b17', '#f0d277'],
  green: ['#cff0dc', '#125c37', '#1f4431', '#98ddb4'],
  teal: ['#cbebee', '#1d575c', '#1e4347', '#94d8de'],
  blue: ['#dce8ff', '#0a48b8', '#213e70', '#a9c8ff'],
  purple: ['#ece2fc', '#592ac2', '#3d2f63', '#cdb8fa'],
  pink: ['#f6dce8', '#962263', '#4f2c40', '#f2b0d0'],
  red: ['#fbdad7', '#9f221b', '#552b29', '#ffb3ac'],
} as const

type OptionColorName = keyof typeof PALETTE

/** Offered when an option gets another colour. */
export const OPTION_COLOR_NAMES = Object.keys(PALETTE) as OptionColorName[]

/** New options take these in turn, so that neighbours differ. */
export const OPTION_PALETTE: readonly OptionColorName[] = [
  'blue',
  'green',
  'orange',
  'purple',
  'teal',
  'red',
  'yellow',
  'pink',
  'gray',
  'brown',
]

export const isOptionColorName = (color: unknown): color is OptionColorName =>
  typeof color === 'string' && Object.hasOwn(PALETTE, color)

/** The colour of the next option of a field that has `count` of them. */
export const nextOptionColor = (count: number): OptionColorName =>
  OPTION_PALETTE[count % OPTION_PALETTE.length]

/** How an option's tag looks in the theme that is shown. People choose hex colours for a white page. */
export function tagColors({ color, fontColor }: Pick<GridOption, 'color' | 'fontColor'>): TagColors {
  const isNamed = isOptionColorName(color)
  const [panel, text, darkPanel, darkText] = PALETTE[isNamed ? color : 'gray']
  if (isNamed || !isHex(color)) return isDark() ? { panel: darkPanel, text: darkText } : { panel, text }
  const given = { panel: color, text: isHex(fontColor) ? fontColor : text }
  if (!isDark() || !CSS.supports('color', 'oklch(from red l c h)')) return given
  return {
    panel: `oklch(from ${given.panel} min(l, 0.4, 1.165 - 0.9 * l) max(c, min(c * 2.6, 0.07)) h)`,
    text: `oklch(from ${given.text} max(l, 0.84) c h)`,
  }
}

const isHex = (color: unknown): color is string => typeof color === 'string' && /^#[\da-f]{6}$/i.test(color)
