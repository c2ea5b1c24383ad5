import {
  PANEL_HIGHLIGHT_COLORS,
  PANEL_TEXT_COLORS,
  type PaletteColor,
} from '../../../tables/colors/palettes.ts'

interface Hue {
  /** In degrees. */
  hue: number
  /** How far from grey, from 0 to 1. */
  chroma: number
  lightness: number
}

/** What black or white text and plain backgrounds look like: nobody chose these, so they go. */
const isPlainText = ({ chroma, lightness }: Hue) => chroma < 0.15 && (lightness < 0.45 || lightness > 0.75)
const isPlainBackground = ({ chroma, lightness }: Hue) =>
  chroma < 0.04 ? lightness < 0.6 || lightness > 0.97 : lightness < 0.2

const STYLES = [
  ['color', PANEL_TEXT_COLORS, isPlainText],
  ['-webkit-text-fill-color', PANEL_TEXT_COLORS, isPlainText],
  ['background-color', PANEL_HIGHLIGHT_COLORS, isPlainBackground],
] as const

/** Maps the colours of pasted HTML onto those that the editor offers. */
export function normalizePastedColor(body: HTMLElement) {
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) {
    const { style } = element
    // Chromium writes the color of the page behind a line to the words that are copied out of it.
    if (style.cssFloat === 'none') style.removeProperty('background-color')
    for (const [property, palette, isPlain] of STYLES) {
      const color = parsePastedColor(style.getPropertyValue(property))
      if (!color) continue
      const look = hueOf(color)
      if (isPlain(look)) style.removeProperty(property)
      else style.setProperty(property, nearestIn(palette, look))
    }
    if (!style.length) element.removeAttribute('style')
  }
}

function nearestIn(palette: readonly PaletteColor[], { hue, chroma, lightness }: Hue): string {
  const isGray = (other: Hue) => other.chroma < 0.04
  const candidates = palette.flatMap(({ value }) =>
    value ? [{ value, look: hueOf(parsePastedColor(value)!) }] : [],
  )
  const ofKind = candidates.filter(({ look }) => isGray(look) === chroma < 0.1)
  const distance = ({ look }: { look: Hue }) => {
    const turn = Math.abs(look.hue - hue)
    const hueDistance = chroma < 0.1 ? 0 : Math.min(turn, 360 - turn) / 30
    return hueDistance + Math.abs(look.lightness - lightness)
  }
  return ofKind.sort((one, other) => distance(one) - distance(other))[0].value
}

let canvas: CanvasRenderingContext2D | null | undefined

/** The red, green and blue of a colour in any CSS notation, from 0 to 255. Null for what names none by itself. */
export function parsePastedColor(css: string): readonly number[] | null {
  if (!css || css.includes('var(') || !CSS.supports('color', css)) return null
  canvas ??= document.createElement('canvas').getContext('2d')
  if (!canvas) return null
  // Reads as "#rrggbb", or as "rgba(…)" for what shines through.
  canvas.fillStyle = css
  const hex = /^#(..)(..)(..)$/.exec(String(canvas.fillStyle))
  if (hex) return hex.slice(1).map(part => Number.parseInt(part, 16))
  return String(canvas.fillStyle).match(/\d+/g)?.slice(0, 3).map(Number) ?? null
}

function hueOf(color: readonly number[]): Hue {
  const [red, green, blue] = color.map(part => part / 255)
  const most = Math.max(red, green, blue)
  const chroma = most - Math.min(red, green, blue)
  const lightness = most - chroma / 2
  if (!chroma) return { hue: 0, chroma, lightness }
  const sector =
    most === red
      ? (green - blue) / chroma
      : most === green
        ? 2 + (blue - red) / chroma
        : 4 + (red - green) / chroma
  return { hue: (sector * 60 + 360) % 360, chroma, lightness }
}
