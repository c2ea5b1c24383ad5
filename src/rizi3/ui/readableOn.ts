/** Black or white, whichever is easier to read on the colour, which is given as "#rrggbb". White on any other text. */
export function readableOn(color: string): string {
  const parts = /^#(..)(..)(..)$/.exec(color)
  if (!parts) return '#fff'
  const [red, green, blue] = parts.slice(1).map(part => (Number.parseInt(part, 16) / 255) ** 2.2)
  const light = 0.2126 * red + 0.7152 * green + 0.0722 * blue
  return light > 0.36 ? '#1f2329' : '#fff'
}
