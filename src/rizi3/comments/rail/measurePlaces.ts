import type { Node } from '@tiptap/pm/model'

interface Place {
  /** The position in the document. */
  from: number
  top: number
}

export interface MeasuredPlaces {
  doc: Node
  /** How wide the text is: it wraps anew in another width. */
  width: number
  places: ReadonlyMap<string, Place>
}

/**
 * Measures the top of each position, in document order. What stands above or below the changed blocks has at most moved
 * together: there, the first and the last position answer for all.
 */
export function measurePlaces(
  positions: readonly { id: string; from: number }[],
  { doc, width }: Omit<MeasuredPlaces, 'places'>,
  before: MeasuredPlaces | null,
  measure: (from: number) => number | null,
): MeasuredPlaces {
  const places = new Map<string, Place>()
  const measureAll = (some: typeof positions) => {
    for (const { id, from } of some) {
      const top = measure(from)
      if (top !== null) places.set(id, { from, top })
    }
  }

  function follow(some: typeof positions, moved: number) {
    const known = some.flatMap(({ id, from }) => {
      const place = before?.places.get(id)
      return place && place.from + moved === from ? place.top : []
    })
    if (some.length < 3 || known.length < some.length) return measureAll(some)
    const [first, last] = [0, some.length - 1].map(at => (measure(some[at].from) ?? Number.NaN) - known[at])
    if (!(Math.abs(first - last) < 0.1)) return measureAll(some)
    for (const [at, { id, from }] of some.entries()) places.set(id, { from, top: known[at] + first })
  }

  // The same document is measured again when something else has changed: a picture has loaded, a section is folded.
  if (before?.width === width && before.doc !== doc) {
    const { from, to } = changedBlocks(before.doc, doc)
    follow(
      positions.filter(each => each.from < from),
      0,
    )
    measureAll(positions.filter(each => from <= each.from && each.from < to))
    follow(
      positions.filter(each => to <= each.from),
      doc.content.size - before.doc.content.size,
    )
  } else measureAll(positions)
  return { doc, width, places }
}

/** Where the blocks that the other document doesn't have begin and end. */
function changedBlocks(before: Node, after: Node) {
  const shared = Math.min(before.childCount, after.childCount)
  let first = 0
  let from = 0
  while (first < shared && before.child(first) === after.child(first)) from += after.child(first++).nodeSize
  let last = 0
  let to = after.content.size
  while (
    last < shared - first &&
    before.child(before.childCount - 1 - last) === after.child(after.childCount - 1 - last)
  )
    to -= after.child(after.childCount - 1 - last++).nodeSize
  return { from, to }
}
