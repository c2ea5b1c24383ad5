import type { Node } from '@tiptap/pm/model'

/** A heading at the top level of a memo, with the section below it. */
export interface HeadingOutlineEntry {
  /** Its block id; where that is missing or another heading has the same one, an id made of its position. */
  id: string
  pos: number
  /** Its place among the top-level blocks. */
  index: number
  node: Node
  level: number
  /** It has text, and blocks that belong to it. */
  foldable: boolean
  /** The first and the last top-level block of its section. */
  childIndexRange: readonly [first: number, last: number] | null
  /** Where its section begins and ends. */
  range: { from: number; to: number } | null
}

/** The headings that stand at the top level, in order. A section ends before the next heading that is no smaller. */
export function buildHeadingOutline(doc: Node): HeadingOutlineEntry[] {
  const outline: HeadingOutlineEntry[] = []
  const open: HeadingOutlineEntry[] = []
  const carriers = new Map<unknown, number>()

  function endSections(level: number, index: number, pos: number) {
    while (open.length && open[open.length - 1].level >= level) {
      const heading = open.pop()!
      if (index === heading.index + 1 || !heading.node.content.size) continue
      heading.foldable = true
      heading.childIndexRange = [heading.index + 1, index - 1]
      heading.range = { from: heading.pos + heading.node.nodeSize, to: pos }
    }
  }

  doc.forEach((node, pos, index) => {
    if (node.type.name !== 'heading') return
    const { id, level } = node.attrs
    endSections(level, index, pos)
    carriers.set(id, (carriers.get(id) ?? 0) + 1)
    const section = { foldable: false, childIndexRange: null, range: null }
    const heading: HeadingOutlineEntry = { id, pos, index, node, level, ...section }
    outline.push(heading)
    open.push(heading)
  })
  endSections(0, doc.childCount, doc.content.size)

  for (const heading of outline) {
    if (!heading.id || carriers.get(heading.id)! > 1) heading.id = positionId(heading.pos)
  }
  return outline
}

/** The outline id of the top-level heading that holds the position. */
export function headingIdAt(doc: Node, position: number): string | undefined {
  if (!(position >= 0 && position <= doc.content.size)) return undefined
  const index = doc.resolve(position).index(0)
  return buildHeadingOutline(doc).find(heading => heading.index === index)?.id
}

/** The outline id of a heading: the one of its two names that stands among the known ids. */
export function outlineIdOf(
  heading: Node,
  position: number,
  known: { has(id: string): boolean },
): string | undefined {
  return [heading.attrs.id, positionId(position)].find(id => known.has(id))
}

function positionId(position: number): string {
  return `h-${position}`
}

/** The position in an outline id that was made of one. */
export function positionInId(id: string): number | undefined {
  const digits = /^h-(\d+)$/.exec(id)?.[1]
  return digits === undefined ? undefined : Number(digits)
}
