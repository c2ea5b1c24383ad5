import { getContainer } from '../../shell/container.ts'
import { type Box, clampRange, computePlacement, FIRST_PASS_SIZE, type PlacementSide } from './placement.ts'

interface PlaceOptions {
  /** Lives as long as the popover is open and keeps it on the side that it had first. */
  session?: { side?: PlacementSide }
  /** False while the size is a guess. */
  measured?: boolean
  /** Covers the anchor, inside this visible band of the viewport, with at least `rowHeight` px in sight. */
  coverCell?: { top: number; bottom: number; rowHeight: number }
}

/** Puts an element with fixed position beside its anchor, inside the window. "--grid-avail-h" tells it how high it may be. */
export function placeHost(
  element: HTMLElement,
  anchor: Box,
  size: { width: number; height: number },
  { session, measured = true, coverCell }: PlaceOptions = {},
) {
  const viewport = elementViewport(element)
  const place = coverCell
    ? placeOverCell(anchor, size.width, viewport.width, coverCell)
    : computePlacement(anchor, size, viewport, { lockedSide: session?.side })
  if (session && measured) session.side ??= place.side
  element.style.left = `${place.left}px`
  element.style.top = `${place.top}px`
  element.style.setProperty('--grid-avail-h', `${place.maxHeight}px`)

  // An ancestor with a transform makes fixed positions relative to itself.
  const box = element.getBoundingClientRect()
  if (!box.width && !box.height) return
  const [offLeft, offTop] = [box.left - place.left, box.top - place.top]
  if (Math.abs(offLeft) >= 1) element.style.left = `${place.left - offLeft}px`
  if (Math.abs(offTop) >= 1) element.style.top = `${place.top - offTop}px`
}

/** The size of an element, or a guess while it has none. */
export function measureHost(element: HTMLElement): { width: number; height: number; measured: boolean } {
  const hasOffsets = element.offsetWidth > 0 || element.offsetHeight > 0
  const box = hasOffsets ? null : element.getBoundingClientRect()
  const width = box?.width ?? element.offsetWidth
  const height = box?.height ?? element.offsetHeight
  return width && height ? { width, height, measured: true } : { ...FIRST_PASS_SIZE, measured: false }
}

export function elementViewport(element: Element): { width: number; height: number } {
  return documentViewportSize(element.ownerDocument)
}

export function documentViewportSize(page: Document): { width: number; height: number } {
  const root = { width: page.documentElement.clientWidth, height: page.documentElement.clientHeight }
  const outer = { width: page.defaultView?.innerWidth ?? 0, height: page.defaultView?.innerHeight ?? 0 }
  const container = getContainer()
  const [first, second] = container && !container.shadowRoot ? [root, outer] : [outer, root]
  const width = first.width || second.width
  const height = first.height || second.height
  return width && height ? { width, height } : { width: 1024, height: 768 }
}

function placeOverCell(
  { x, y }: Box,
  width: number,
  viewportWidth: number,
  { top: bandTop, bottom, rowHeight }: NonNullable<PlaceOptions['coverCell']>,
) {
  const top = Math.round(clampRange(y, bandTop, Math.max(bandTop, bottom - rowHeight)))
  const left = Math.round(clampRange(x, 0, Math.max(0, viewportWidth - width)))
  const side: PlacementSide = { vertical: 'below', horizontal: 'start' }
  return { left, top, maxHeight: Math.max(0, bottom - top), side }
}
