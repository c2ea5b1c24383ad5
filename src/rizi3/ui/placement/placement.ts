/** A rectangle in viewport px. */
export interface Box {
  x: number
  y: number
  width: number
  height: number
}

export interface PlacementSide {
  vertical: 'below' | 'above'
  /** "start" aligns the left edges, "end" the right ones. */
  horizontal: 'start' | 'end'
}

export interface Placement {
  left: number
  top: number
  /** The room below `top`, in px. */
  maxHeight: number
  side: PlacementSide
}

interface Size {
  width: number
  height: number
}

interface Bounds {
  left: number
  top: number
  right: number
  bottom: number
}

const MARGIN = 8
const GAP = 4
/** With less room than this inside the preferred bounds, the whole viewport is tried too. */
const USEFUL_HEIGHT = 180

/** Taken for the size of a popover that has none yet. */
export const FIRST_PASS_SIZE: Size = { width: 240, height: 200 }

export function clampRange(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high))
}

/** Where a popover stands beside its anchor: below, or above when it fits much better there. */
export function computePlacement(
  anchor: Box,
  size: Size,
  viewport: Size,
  { soft, lockedSide }: { soft?: Bounds; lockedSide?: PlacementSide } = {},
): Placement {
  const whole = {
    left: MARGIN,
    top: MARGIN,
    right: viewport.width - MARGIN,
    bottom: viewport.height - MARGIN,
  }
  const preferred = soft && intersectBounds(soft, whole)
  const { left, right } = preferred && preferred.right - preferred.left >= size.width ? preferred : whole
  const horizontal = lockedSide?.horizontal ?? (right - anchor.x < size.width ? 'end' : 'start')
  const edge = horizontal === 'end' ? anchor.x + anchor.width - size.width : anchor.x

  let vertical = preferred && placeVertically(anchor, size, preferred, lockedSide?.vertical)
  if (!vertical || vertical.maxHeight < USEFUL_HEIGHT) {
    const inWhole = placeVertically(anchor, size, whole, lockedSide?.vertical)
    if (!vertical || inWhole.maxHeight > vertical.maxHeight) vertical = inWhole
  }
  return {
    left: Math.round(clampRange(edge, left, right - size.width)),
    top: Math.round(vertical.top),
    maxHeight: vertical.maxHeight,
    side: { vertical: vertical.side, horizontal },
  }
}

function placeVertically(
  anchor: Box,
  size: Size,
  bounds: Pick<Bounds, 'top' | 'bottom'>,
  lockedSide?: PlacementSide['vertical'],
) {
  const anchorEnd = anchor.y + anchor.height
  const excess = Math.max(0, size.height - (bounds.bottom - anchorEnd) - GAP)
  const roomAbove = anchor.y - bounds.top
  const fitsAbove = excess > anchor.height / 2 && roomAbove > bounds.bottom - anchorEnd
  const side = lockedSide ?? (fitsAbove ? 'above' : 'below')
  const wanted = side === 'above' ? anchor.y - GAP - size.height : anchorEnd + GAP
  const top = clampRange(wanted, bounds.top, bounds.bottom - size.height)
  return { side, top, maxHeight: Math.max(0, Math.round(bounds.bottom - top)) }
}

function intersectBounds(a: Bounds, b: Bounds): Bounds {
  return {
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  }
}
