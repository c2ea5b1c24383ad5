import { createGroup, createText, type IText } from '@visactor/vtable/es/vrender'
import { findLinkSpans, type LinkSpan } from '../../cells/links.ts'
import { FONT_FAMILY, getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, textWidth } from './primitives.ts'

/** A piece of a cell's text as it is drawn, in pixels of the cell. */
interface LinkSegment {
  text: string
  x: number
  y: number
  width: number
  height: number
  href?: string
}

/** Draws texts that hold links, which the widget can't colour in part. All others are left to the widget. */
export function createTextLinkLayout(): CellLayout {
  return ({ value, rect }) => {
    const text = String(value ?? '')
    if (!findLinkSpans(text).length) return undefined
    const { width = SIZE.colWidth, height = SIZE.rowHeight } = rect ?? {}
    const { textBrand, textPrimary } = getTokens()
    const rootContainer = createGroup({ x: 0, y: 0, width, height, clip: true, pickable: false })
    for (const segment of layoutLinkSegments(text, width, height)) {
      const { x, y, href } = segment
      rootContainer.appendChild(
        createText({
          x,
          y: y + SIZE.bodyLineHeight / 2,
          text: segment.text,
          fill: href ? textBrand : textPrimary,
          underline: href ? 1 : 0,
          fontSize: SIZE.fontSizeBody,
          fontFamily: FONT_FAMILY,
          textBaseline: 'middle',
          pickable: false,
        }),
      )
    }
    return { rootContainer, renderDefault: true }
  }
}

/** Where the pieces of a text with links stand in its cell: links, and the words between them. */
export function layoutLinkSegments(cellText: string, width: number, height: number): LinkSegment[] {
  const text = cellText.replace(/\r\n?/g, '\n').replace(/\n+$/, '')
  const spans = findLinkSpans(text)
  if (!spans.length) return []
  const lines = wrappedLines(text, width - 2 * SIZE.paddingL, height - 2 * SIZE.paddingNormal)
  const top = (height - lines.length * SIZE.bodyLineHeight) / 2
  const segments: LinkSegment[] = []
  let cursor = 0
  lines.forEach((line, place) => {
    const found = findLine(text, line, cursor)
    if (!found) return
    const { start, end, isCut } = found
    const y = top + place * SIZE.bodyLineHeight
    const xOf = (offset: number) => SIZE.paddingL + textWidth(text.slice(start, offset))
    const add = (piece: string, x: number, href?: string) =>
      segments.push({ text: piece, x, y, width: textWidth(piece), height: SIZE.bodyLineHeight, href })
    for (const [from, to] of pieces(spans, start, end)) {
      const span = spans.find(each => each.start <= from && each.end >= to)
      add(text.slice(from, to), xOf(from), span?.href)
    }
    if (isCut) add('…', xOf(end))
    cursor = end
  })
  return segments
}

/** Whether a cell is too small for its text. */
export function isTextCut(text: string, width: number, height: number): boolean {
  const visible = Math.floor((height - 2 * SIZE.paddingNormal) / SIZE.bodyLineHeight)
  return countLines(text, width) > Math.max(1, visible)
}

const MOST_FITTED_LINES = 20

/** The height that a cell needs for its text, up to a limit. */
export function textHeight(text: string, width: number): number {
  const lines = Math.min(countLines(text, width), MOST_FITTED_LINES)
  return lines * SIZE.bodyLineHeight + 2 * SIZE.paddingNormal
}

const countLines = (text: string, width: number) =>
  wrappedLines(text.replace(/\r\n?/g, '\n').trimEnd(), width - 2 * SIZE.paddingL, Infinity).length

/** The lines that the widget makes of a text, the last one with an ellipsis when not all of it fits. */
function wrappedLines(text: string, width: number, height: number): string[] {
  const layout = createText({
    text: text.split('\n'),
    fontSize: SIZE.fontSizeBody,
    fontFamily: FONT_FAMILY,
    lineHeight: SIZE.bodyLineHeight,
    maxLineWidth: Math.max(1, width),
    heightLimit: Math.max(1, height),
    wordBreak: 'break-word',
    whiteSpace: 'normal',
    ellipsis: '…',
  }) as IText
  // Laying it out fills the cache.
  void layout.AABBBounds
  const lines = layout.cache?.layoutData?.lines ?? []
  const drawn = lines.map(line => line.str)
  layout.release()
  return drawn.length ? drawn : [text]
}

function findLine(text: string, line: string, from: number) {
  const at = (wanted: string) => {
    const start = text.indexOf(wanted, from)
    return start >= 0 && !text.slice(from, start).trim() ? start : -1
  }
  const start = at(line)
  if (start >= 0) return { start, end: start + line.length, isCut: false }
  const stripped = line.replace(/(\.\.\.|…)$/, '')
  const cutStart = at(stripped)
  return cutStart >= 0 ? { start: cutStart, end: cutStart + stripped.length, isCut: true } : undefined
}

/** A stretch of text, cut where links begin and end. */
function pieces(spans: readonly LinkSpan[], start: number, end: number): [number, number][] {
  const cuts = spans.flatMap(span => [span.start, span.end]).filter(cut => cut > start && cut < end)
  const places = [...new Set([start, ...cuts, end])].sort((a, b) => a - b)
  return places.slice(1).map((place, index) => [places[index], place])
}
