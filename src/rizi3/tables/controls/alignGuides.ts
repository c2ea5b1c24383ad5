import { getScrollContainerRect } from '../../ui/scrolling/findScrollContainer.ts'

/** How near a border must come to a guide to show it, and to stand on it, in px. */
const GUIDE_RADIUS = 20
const SNAP_DISTANCE = 5
const MERGE_DISTANCE = 3
const SCANNED_ROWS = 8

/** The column borders of the nearest tables above and below, as places in the window. */
export function alignGuidesFor(frame: HTMLElement): number[] {
  if (frame.querySelector('.tableWrapper')!.scrollLeft) return []
  const guides: number[] = []
  for (const neighbour of [
    nextTable(frame, 'previousElementSibling'),
    nextTable(frame, 'nextElementSibling'),
  ]) {
    const known = [...guides]
    for (const edge of neighbour ? bordersOf(neighbour) : []) {
      if (!known.some(other => Math.abs(other - edge) < MERGE_DISTANCE)) guides.push(edge)
    }
  }
  return guides
}

function nextTable(frame: HTMLElement, side: 'previousElementSibling' | 'nextElementSibling') {
  let element = frame[side]
  while (element && !element.matches('.richkit-table')) element = element[side]
  return element
}

function bordersOf(frame: Element): number[] {
  const wrapper = frame.querySelector('.tableWrapper')!
  const { top, bottom, left, right } = wrapper.getBoundingClientRect()
  const page = getScrollContainerRect() ?? new DOMRect(0, 0, innerWidth, innerHeight)
  if (wrapper.scrollLeft || bottom < page.top || top > page.bottom) return []
  const edges: number[] = []
  for (const row of [...frame.querySelectorAll('tr')].slice(0, SCANNED_ROWS)) {
    for (const cell of row.children) {
      const box = cell.getBoundingClientRect()
      for (const edge of [box.left, box.right]) {
        const isShown = edge >= left - 1 && edge <= right + 1
        if (isShown && !edges.some(other => Math.abs(other - edge) < 1)) edges.push(edge)
      }
    }
  }
  return edges
}

export function nearestAlignGuide(place: number, guides: readonly number[]) {
  const distanceTo = (guide: number) => Math.abs(guide - place)
  const nearest = [...guides].sort((one, other) => distanceTo(one) - distanceTo(other))[0]
  if (nearest === undefined || distanceTo(nearest) > GUIDE_RADIUS) return null
  return { place: nearest, snaps: distanceTo(nearest) <= SNAP_DISTANCE }
}

export function visibleAlignGuides(place: number, guides: readonly number[]): number[] {
  return guides.filter(guide => Math.abs(guide - place) <= GUIDE_RADIUS)
}
