import { NewestEntries } from '../../../../common/newestEntries.ts'

const counts = new NewestEntries<number>(200)

/** How many nodes the picture of a diagram has. */
export function countDiagramNodes(svg: string): number {
  if (!svg) return 0
  const known = counts.get(svg)
  if (known !== undefined) return known
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml')
  const isBroken = drawing.querySelector('parsererror') !== null
  const count = isBroken ? 0 : drawing.querySelectorAll('g.node, g.rough-node').length
  counts.set(svg, count)
  return count
}
