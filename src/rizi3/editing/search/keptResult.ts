import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { getItem, type RelativePosition } from 'yjs'
import { currentYTransaction } from '../yjs/currentYTransaction.ts'
import { relativePositionAt, resolveRelativePosition, xmlTextsIn } from '../yjs/relativePositions.ts'
import type { SearchResult } from './searchMatches.ts'

/** The line that a result stands in, and that line's text from the result on. */
interface Surroundings {
  lineId: unknown
  rest: string
}

/** A result as it is found again after somebody else's edit. */
export interface KeptResult extends Surroundings {
  place: RelativePosition | null
}

export function keepResult(state: EditorState, result: SearchResult): KeptResult {
  return { place: relativePositionAt(state, result.from), ...surroundings(state.doc, result) }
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
  const next = indexFrom((kept.place && resolveRelativePosition(state, kept.place, doc)) ?? 0, results)
  const isInItsLine = surroundings(doc, results[next]).lineId === kept.lineId
  if (isInItsLine && !isWrittenAnew(state, kept.place)) return next
  const isSame = (result: SearchResult) => {
    const { lineId, rest } = surroundings(doc, result)
    return lineId === kept.lineId && rest === kept.rest
  }
  const moved = results.find(isSame) ?? mostAlike(kept, doc, arrivedAmong(results, state, doc))
  return moved ? results.indexOf(moved) : next
}

/** The index of a result among those that a search finds after the person's own edit, which may move its words. */
export function followResult(
  result: SearchResult,
  { before, doc, mapping }: Transaction,
  results: readonly SearchResult[],
): number {
  const { pos, deletedAfter } = mapping.mapResult(result.from)
  if (!deletedAfter) return indexFrom(pos, results)
  const back = mapping.invert()
  const written = results.filter(({ from }) => back.mapResult(from).deletedAfter)
  const moved = mostAlike(surroundings(before, result), doc, written)
  return moved ? results.indexOf(moved) : indexFrom(pos, results)
}

/** Of the results that a change wrote, the one behind which the text goes on as before for longest. */
function mostAlike(old: Surroundings, doc: Node, written: readonly SearchResult[]): SearchResult | undefined {
  let best: SearchResult | undefined
  let most = 0
  for (const result of written) {
    const { lineId, rest } = surroundings(doc, result)
    let same = 0
    while (same < rest.length && rest[same] === old.rest[same]) same++
    // All results begin with the term. To end alike, or to stand in the same line, counts for less than a letter.
    const letters = Math.max(0, same - (result.to - result.from))
    const likeness = letters * 3 + Number(rest === old.rest) + Number(lineId === old.lineId)
    if (likeness > most) [best, most] = [result, likeness]
  }
  return best
}

/** The results whose first letter came with the change that is arriving. */
function arrivedAmong(results: readonly SearchResult[], state: EditorState, doc: Node): SearchResult[] {
  const known = currentYTransaction(state)?.beforeState
  if (!known) return []
  const arrived = new Set<number>()
  for (const { text, from } of xmlTextsIn(state, doc)) {
    let position = from
    for (let item = text._start; item; item = item.right) {
      if (item.deleted || !item.countable) continue
      const old = Math.max(0, (known.get(item.id.client) ?? 0) - item.id.clock)
      for (let letter = old; letter < item.length; letter++) arrived.add(position + letter)
      position += item.length
    }
  }
  return results.filter(({ from }) => arrived.has(from))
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

function surroundings(doc: Node, { from }: SearchResult): Surroundings {
  const { parent, parentOffset } = doc.resolve(from)
  return { lineId: parent.attrs.id, rest: parent.textBetween(parentOffset, parent.content.size) }
}
