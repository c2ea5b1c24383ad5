import { createPortal } from 'react-dom'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'

/** Dashed lines at the column borders of other tables, beside a border that is dragged. */
export function GuideLines({ frame, places }: { frame: HTMLElement; places: readonly number[] }) {
  if (!places.length) return null
  const above = frame.previousElementSibling?.getBoundingClientRect().top ?? 0
  const below = frame.nextElementSibling?.getBoundingClientRect().bottom ?? innerHeight
  const top = Math.max(0, above)
  const height = Math.min(innerHeight, below) - top
  return createPortal(
    places.map(place => (
      <div key={place} className="table-column-align-guide" style={{ left: place, top, height }} />
    )),
    overlayLayer(),
  )
}
