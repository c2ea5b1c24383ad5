/** The most pixels of one canvas while the page isn't zoomed. */
export const MAX_CANVAS_PIXELS = 6 * 1024 * 1024
/** The most pixels of one canvas that is sharpened for a zoomed view. */
export const MAX_ZOOM_CANVAS_PIXELS = 12 * 1024 * 1024

export interface Size {
  width: number
  height: number
}

/** How many canvas pixels stand for one CSS pixel: the screen's own, times the zoom tier, as far as the budget goes. */
export function calculatePixelRatio(
  viewport: Size,
  zoomTier: number,
  screenRatio = devicePixelRatio,
): number {
  const wanted = (screenRatio || 1) * zoomTier
  const area = viewport.width * viewport.height
  const budget = zoomTier > 1 ? MAX_ZOOM_CANVAS_PIXELS : MAX_CANVAS_PIXELS
  return area > 0 ? Math.min(wanted, Math.sqrt(budget / area)) : wanted
}

/** The quality tier for a pinch zoom: within a tier a canvas is stretched by at most 1.25. */
export function quantizeZoom(scale: number): number {
  if (scale > 2.5) return 3
  return scale > 1.25 ? 2 : 1
}
