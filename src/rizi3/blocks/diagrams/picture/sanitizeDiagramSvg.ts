import { cleanSvg } from '../../../../common/cleanHtml.ts'

/** What the renderer made of anybody's source, as XML: the exports of a picture read it as such. Empty without a picture. */
export function sanitizeDiagramSvg(text: string): string {
  const svg = cleanSvg(text)
  return svg ? new XMLSerializer().serializeToString(svg) : ''
}
