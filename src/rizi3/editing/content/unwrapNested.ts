import { Fragment, type Node, Slice } from '@tiptap/pm/model'

/** Node types that together hold blocks in several places, as tables and columns do. */
export interface BlockGrid {
  /** Those that hold the blocks. */
  cells: readonly string[]
  /** Those around and between the cells. */
  frame: readonly string[]
}

/**
 * Keeps grids of a kind out of each other: within a cell, the blocks of a grid stand in its place. `isInside` says
 * whether the slice goes into a cell. It stays open on both sides, as far as there is still something to be open:
 * closed nodes may lack content, and can't be inserted then.
 */
export function unwrapNested(slice: Slice, isInside: boolean, { cells, frame }: BlockGrid): Slice {
  let { openStart, openEnd } = slice

  /** `start` and `end` tell how many levels are open on each side of the content. */
  function unwrap(content: Fragment, isInside: boolean, start: number, end: number): Node[] {
    return content.content.flatMap((node, index) => {
      const nodeStart = index === 0 ? start : 0
      const nodeEnd = index === content.childCount - 1 ? end : 0
      const isCell = cells.includes(node.type.name)
      if (isInside && (isCell || frame.includes(node.type.name))) {
        if (nodeStart > 0) openStart--
        if (nodeEnd > 0) openEnd--
        return unwrap(node.content, true, nodeStart - 1, nodeEnd - 1)
      }
      if (node.isTextblock || node.isLeaf) return [node]
      return [node.copy(Fragment.from(unwrap(node.content, isInside || isCell, nodeStart - 1, nodeEnd - 1)))]
    })
  }

  const content = Fragment.from(unwrap(slice.content, isInside, openStart, openEnd))
  return new Slice(content, openStart, openEnd)
}
