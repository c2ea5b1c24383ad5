import { createPortal } from 'react-dom'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { visibleBox } from '../view/stickyHeader.ts'

/** Dashed lines at the column borders of other tables, beside a border that is dragged. */
export function GuideLines({ frame, places }: { frame: HTMLElement; places: readonly number[] }) {
  if (!places.length) return null
  const table = frame.getBoundingClientRect()
  const page = visibleBox(frame)
  const top = Math.max(page.top, table.top)
  const height = Math.min(page.bottom, table.bottom) - top
  return createPortal(
    places.map(place => (
      <div key={place} className="table-column-align-guide" style={{ left: place, top, height }} />
    )),
    overlayLayer(),
  )
}
