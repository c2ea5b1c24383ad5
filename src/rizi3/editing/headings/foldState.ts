import type { Node } from '@tiptap/pm/model'
import { type EditorState, PluginKey, type Transaction } from '@tiptap/pm/state'
import type { DecorationSet } from '@tiptap/pm/view'
import { buildHeadingOutline, type HeadingOutlineEntry } from './headingOutline.ts'

/** What one person has folded. It is never part of the document. */
export interface Folds {
  /** Outline ids. What stands for no heading has no effect. */
  folded: ReadonlySet<string>
  /** By folded heading, the id of the last block that it hides, where that is not the last one of its section. */
  boundaries: ReadonlyMap<string, string>
}

/** By folded heading, the first and the last top-level block that it hides. */
export type HiddenRanges = ReadonlyMap<string, readonly [first: number, last: number]>

export interface SectionDragState {
  headingId: string
}

export interface FoldState extends Folds {
  hidden: HiddenRanges
  /** The headings that can be folded, by outline id. */
  foldable: ReadonlySet<string>
  /** Some of them are named by their positions, which change with every edit before them. */
  hasPositionIds: boolean
  /** The folded heading that is being dragged together with its section. */
  drag: SectionDragState | null
  decos: DecorationSet
}

export type FoldAction =
  | { type: 'toggle'; id: string }
  | { type: 'unfold'; ids: readonly string[] }
  | { type: 'unfoldAll' }
  | { type: 'set'; ids: readonly string[] }
  | { type: 'setBoundary'; id: string; anchorId: string }
  | { type: 'beginSectionDrag'; id: string }
  | { type: 'endSectionDrag' }

/** Whoever folds or unfolds puts one or several `FoldAction`s on a transaction, under this key. */
export const foldPluginKey = new PluginKey<FoldState>('headingFold')

export function getFoldState(state: EditorState): FoldState | undefined {
  return foldPluginKey.getState(state)
}

export function foldActionsOf(transaction: Transaction): FoldAction[] {
  return [transaction.getMeta(foldPluginKey) ?? []].flat()
}

export function reduceFoldState(folds: Folds, action: FoldAction): Folds {
  const folded = new Set(folds.folded)
  const boundaries = new Map(folds.boundaries)
  const unfold = (id: string) => {
    boundaries.delete(id)
    return folded.delete(id)
  }
  switch (action.type) {
    case 'toggle':
      if (!unfold(action.id)) folded.add(action.id)
      break
    case 'unfold':
      action.ids.forEach(unfold)
      break
    case 'unfoldAll':
      return { folded: new Set(), boundaries: new Map() }
    case 'set':
      return { folded: new Set(action.ids), boundaries: new Map() }
    case 'setBoundary':
      if (folded.has(action.id)) boundaries.set(action.id, action.anchorId)
      break
    default:
      return folds
  }
  return { folded, boundaries }
}

export function computeHiddenRanges(
  doc: Node,
  { folded, boundaries }: Folds,
  outline: readonly HeadingOutlineEntry[] = buildHeadingOutline(doc),
): HiddenRanges {
  const hidden = new Map<string, readonly [number, number]>()
  for (const { id, childIndexRange } of outline) {
    if (!childIndexRange || !folded.has(id)) continue
    const [first, last] = childIndexRange
    const boundary = boundaries.get(id)
    // A boundary that has left the section bounds nothing. Of one that came twice, the first counts.
    let end = boundary ? first : last
    while (end < last && doc.child(end).attrs.id !== boundary) end++
    hidden.set(id, [first, end])
  }
  return hidden
}

/** The indices of all hidden blocks. */
export function hiddenIndices(hidden: HiddenRanges): ReadonlySet<number> {
  const indices = new Set<number>()
  for (const [first, last] of hidden.values())
    for (let index = first; index <= last; index++) indices.add(index)
  return indices
}

/** The folded headings that hide the position, in document order. */
export function foldedIdsAt(state: EditorState, position: number): string[] {
  return foldedIdsInRange(state, position, position)
}

/** The folded headings that hide something between the two positions, in document order. */
export function foldedIdsInRange(state: EditorState, from: number, to: number): string[] {
  return idsHiding(state.doc, getFoldState(state)?.hidden, from, to)
}

export function idsHiding(doc: Node, hidden: HiddenRanges | undefined, from: number, to: number): string[] {
  if (!hidden?.size || !(from >= 0 && to <= doc.content.size)) return []
  const first = doc.resolve(from).index(0)
  const last = doc.resolve(to > from ? to - 1 : to).index(0)
  return [...hidden].filter(([, range]) => range[0] <= last && first <= range[1]).map(([id]) => id)
}

/** A folded heading and what it hides, by the heading's position. Null when nothing is folded there. */
export function foldedSectionAt(
  state: EditorState,
  position: number,
): { heading: HeadingOutlineEntry; from: number; to: number } | null {
  const hidden = getFoldState(state)?.hidden
  if (!hidden?.size) return null
  const heading = buildHeadingOutline(state.doc).find(each => each.pos === position)
  const range = heading && hidden.get(heading.id)
  if (!range) return null
  return { heading, from: position, to: positionOfBlock(state.doc, range[1] + 1) }
}

/** Where the top-level block with this index begins; the index after the last one gives the end of the memo. */
export function positionOfBlock(doc: Node, index: number): number {
  let position = 0
  for (let before = 0; before < index; before++) position += doc.child(before).nodeSize
  return position
}
