import type { ResolvedPos } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection, cellAround } from '@tiptap/pm/tables'
import { readCaret } from '../../editing/selection/readCaret.ts'
import { partAround } from '../../editing/selection/textAcrossParts.ts'

const MOVES = /^(Arrow|Home|End|Page)/
const SIDEWAYS = /^Arrow(Left|Right)$/

/**
 * What is selected with Shift and the keys that move the caret stays in the cell or column where it began. From outside, it stops
 * at a table first, and then takes it as a whole. From a caret at the edge of a cell, prosemirror-tables selects whole cells;
 * those stay in their table.
 */
export function selectByKeyboard(): Plugin {
  let isByKeyboard = false
  return new Plugin({
    props: {
      // At the table's edge, ProseMirror would put the caret into the next text, which may be in another row.
      handleKeyDown: ({ state }) => isByKeyboard && state.selection instanceof CellSelection,
      handleDOMEvents: {
        keydown(view, { key, shiftKey }) {
          isByKeyboard = shiftKey && MOVES.test(key) && !view.composing
          if (view.composing || (!isByKeyboard && !SIDEWAYS.test(key))) return false
          readCaret(view)
          const { selection } = view.state
          if (!(selection instanceof TextSelection)) return false
          // prosemirror-tables would go on to the next cell from selected text, too: one key too many at the end of a word, and the
          // next letter would stand there, or replace other cells.
          const { $anchor, $head, empty, ranges } = selection
          const next = { ArrowLeft: $head.nodeBefore, ArrowRight: $head.nodeAfter }[key]
          return ranges.length > 1 || (!empty && !next && cellAround($anchor) !== null)
        },
        pointerdown() {
          isByKeyboard = false
        },
      },
      createSelectionBetween({ state: { selection } }, $anchor, $head) {
        const part = partAround($anchor)
        if (!isByKeyboard || part === partAround($head)) return null
        if (selection instanceof CellSelection) return selection
        const $end = cellAround($anchor) ? $head : stopAtTables(selection.head, $head)
        return TextSelection.between($anchor, part === null ? $end : keepWithin(part, $end))
      },
    },
  })
}

function stopAtTables(before: number, $head: ResolvedPos): ResolvedPos {
  const side = $head.pos < before ? -1 : 1
  const $edge = leaveTables($head, side < 0 ? 1 : -1)
  const isAtEdge = (before - $edge.pos) * side >= 0
  return isAtEdge ? leaveTables($head, side) : $edge
}

function keepWithin(part: number, { pos, doc }: ResolvedPos): ResolvedPos {
  const end = part + doc.nodeAt(part)!.nodeSize - 1
  return doc.resolve(Math.max(part + 1, Math.min(pos, end)))
}

/** The next text that is in no cell. In a table that ends the memo, the last text. */
function leaveTables($place: ResolvedPos, side: -1 | 1): ResolvedPos {
  const $cell = cellAround($place)
  if (!$cell) return $place
  const $edge = $place.doc.resolve(side < 0 ? $cell.before(-1) : $cell.after(-1))
  const next = Selection.findFrom($edge, side, true)
  return next ? leaveTables(next.$head, side) : Selection.near($edge, -side).$head
}
