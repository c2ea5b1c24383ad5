/*
 * Turns the matches in a block into decorations and keeps them per block, so that moving through
 * the results rebuilds little. Blocks outside the requested range get none, and the block of the
 * current result is built afresh.
 */
import type { Range } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { decorateByBlock } from '../view/decorateByBlock.ts'
import type { FindMatches, SearchResult } from './searchMatches.ts'

/** Marks what a search finds in the lines between two places, and the current result more than the others. */
export type MarkResults = (current: SearchResult | undefined, near: Range) => DecorationSet

export function marksFor(find: FindMatches): MarkResults {
  // Document nodes are immutable, so an unchanged block can reuse its marks; weak keys let
  // replaced blocks go.
  const known = new WeakMap<Node, DecorationSet>()

  function marksIn(block: Node): DecorationSet {
    const marks = known.get(block) ?? createMarks(block)
    known.set(block, marks)
    return marks
  }

  function createMarks(block: Node, current?: number): DecorationSet {
    const marks = find(block).map(({ from, to }) => {
      const name = from === current ? 'richkit-search-current' : 'richkit-search-result'
      return Decoration.inline(from, to, { class: name })
    })
    return DecorationSet.create(block, marks)
  }

  return (current, near) =>
    current
      ? decorateByBlock([], (block, position) => {
          if (position + block.nodeSize <= near.from || position >= near.to) return DecorationSet.empty
          // Matches count from the start of the block's content, one behind its position: block 10
          // and result 14 give 3.
          const place = current.from - position - 1
          return place >= 0 && place < block.content.size ? createMarks(block, place) : marksIn(block)
        })
      : DecorationSet.empty
}
