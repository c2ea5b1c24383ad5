import type { GridAttachment } from '../../core/index.ts'
import { getTokens } from '../tokens.ts'

const PAGE = 'M4 1h5.5L13 4.5V14a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V2a1 1 0 0 1 1-1z'
const LINES =
  '<path d="M5.5 8h5M5.5 10.5h5M5.5 5.5h2" stroke="#fff" stroke-width="1.2" stroke-linecap="round"/>'
/** By the ending of the name, as in cards for files. */
const COLORS: readonly (readonly [endings: string, color: string])[] = [
  ['pdf', '#d8382f'],
  ['xls xlsx csv', '#1f8a4c'],
  ['ppt pptx', '#c96a12'],
]

/** A file's icon for the canvas, which can't draw that of the cards. */
export function fileIconSvg({ type, fileName }: GridAttachment): string {
  const ending = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  const color = COLORS.find(([endings]) => endings.split(' ').includes(ending))?.[1] ?? '#3f76d6'
  const { textSecondary } = getTokens()
  const shapes = {
    File: `<path d="${PAGE}" fill="${color}"/>${LINES}`,
    Image: `<path d="M2 3h12v10H2z" fill="none" stroke="${textSecondary}" stroke-width="1.3" stroke-linejoin="round"/><path d="m3 12 3.5-4 2.5 2.5 1.5-1.5L13 12z" fill="${textSecondary}"/>`,
    Video: `<path d="M4 2.5v11l9-5.5z" fill="${textSecondary}"/>`,
    Audio: `<path d="M2.5 6.5v3M5.3 4v8M8 2v12M10.7 5v6M13.5 6.5v3" stroke="${textSecondary}" stroke-width="1.4" stroke-linecap="round"/>`,
  }
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" width="16" height="16">${shapes[type]}</svg>`
}
