export interface Place {
  scale: number
  /** How far the diagram's middle is from the stage's, in px. */
  offset: Point
}

export interface Point {
  x: number
  y: number
}

/** One step of the wheel or a button, as a part of the scale that counts as 100 %. */
export const STEP = 0.1
const LEAST = 0.1
const MOST = 10

/** The scale at which a diagram fits the stage, and is no wider than it was in its card. */
export function fitScale(
  diagram: { width: number; height: number },
  stage: { width: number; height: number },
  cardWidth = Number.POSITIVE_INFINITY,
): number {
  const scale = Math.min(
    stage.width / diagram.width,
    stage.height / diagram.height,
    cardWidth / diagram.width,
  )
  const clamped = Math.min(MOST, Math.max(LEAST, scale))
  return Math.abs(clamped - 1) > 0.01 ? clamped : 1
}

/** Zooms so that what lies at `point`, measured from the stage's middle, stays there. */
export function zoomTo(place: Place, wanted: number, fit: number, point: Point): Place {
  const scale = Math.min(fit * MOST, Math.max(fit * LEAST, wanted))
  const { offset } = place
  if (scale === place.scale) return place
  const change = (place.scale - scale) / place.scale
  return {
    scale,
    offset: {
      x: offset.x + (point.x - offset.x) * change,
      y: offset.y + (point.y - offset.y) * change,
    },
  }
}
