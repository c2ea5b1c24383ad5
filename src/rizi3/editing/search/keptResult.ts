import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { getItem, type RelativePosition } from 'yjs'
import { findPlace, keepPlace } from '../keptPlace.ts'
import type { SearchResult } from './searchMatches.ts'

/** A result as it is found again after somebody else's edit. */
export interface KeptResult {
  place: RelativePosition | null
  /** The line that it stands in, and that line's text from the result on. */
  lineId: unknown
  rest: string
}

export function keepResult(state: EditorState, result: SearchResult): KeptResult {
  return { place: keepPlace(state, result.from), ...surroundings(state.doc, result) }
}

/**
 * The index of a kept result among those that a search finds now. Whoever moves or splits its line may write the text
 * anew; it is then known by what surrounds it. When it is gone, the next one takes its place.
 */
export function findKept(
  kept: KeptResult,
  state: EditorState,
  doc: Node,
  results: readonly SearchResult[],
): number {
  if (!results.length) return 0
  const next = indexFrom((kept.place && findPlace(state, kept.place, doc)) ?? 0, results)
  const isInItsLine = surroundings(doc, results[next]).lineId === kept.lineId
  if (isInItsLine && !isWrittenAnew(state, kept.place)) return next
  const alike = results.filter(result => surroundings(doc, result).rest === kept.rest)
  const moved =
    alike.find(result => surroundings(doc, result).lineId === kept.lineId) ??
    inChangedLine(alike, state.doc, doc)
  return moved ? results.indexOf(moved) : next
}

/** What stands in a line that a change left alone can't have come there with it. */
function inChangedLine(results: readonly SearchResult[], before: Node, doc: Node): SearchResult | undefined {
  const lines = new Set<Node>()
  before.descendants(node => !node.isTextblock || !lines.add(node))
  return results.find(({ from }) => !lines.has(doc.resolve(from).parent))
}

/** Whether the letter that a place was kept by is gone, though the same text may stand elsewhere. */
function isWrittenAnew(state: EditorState, place: RelativePosition | null): boolean {
  const memo = ySyncPluginKey.getState(state)?.doc
  return !place?.item || !memo || getItem(memo.store, place.item).deleted
}

/** The first result at or behind a position; after the last one, the first of all. */
export function indexFrom(position: number, results: readonly SearchResult[]): number {
  return Math.max(
    0,
    results.findIndex(result => result.from >= position),
  )
}

function surroundings(doc: Node, { from }: SearchResult): Pick<KeptResult, 'lineId' | 'rest'> {
  const { parent, parentOffset } = doc.resolve(from)
  return { lineId: parent.attrs.id, rest: parent.textBetween(parentOffset, parent.content.size) }
}
