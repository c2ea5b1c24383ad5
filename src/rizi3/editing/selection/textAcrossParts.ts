import type { Node, ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, Selection, SelectionRange, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isMadeOfParts } from '../commands/inEachPart.ts'

/**
 * Text that is selected over the edge of a cell or column, as by a finger. It has a range in each, as a CellSelection: whatever
 * deletes or replaces it empties them, and leaves them in their places. ProseMirror would join the first with the last.
 */
class TextAcrossParts extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    this.ranges = rangesBetween($anchor.min($head), $anchor.max($head))
  }

  override replace(tr: Transaction, content?: Slice) {
    super.replace(tr, content)
    if (!tr.selection.empty) tr.setSelection(Selection.near(tr.selection.$from))
  }

  override get $from() {
    return this.$anchor.min(this.$head)
  }

  override get $to() {
    return this.$anchor.max(this.$head)
  }
}

/**
 * A range in the first line, which gets what replaces the selection, one in the last, and between them one for each run of
 * blocks that are selected as a whole. Cells and columns are no such blocks, but what is in them.
 */
function rangesBetween($from: ResolvedPos, $to: ResolvedPos): SelectionRange[] {
  const { doc } = $from
  const range = (start: number, end: number) => new SelectionRange(doc.resolve(start), doc.resolve(end))
  const between: SelectionRange[] = []
  const [from, to] = [$from.after(), $to.before()]

  function addRuns(container: Node, start: number) {
    const hasParts = isMadeOfParts(container)
    let run = Math.max(from, start)
    const endRun = (end: number) => void (!hasParts && run < end && between.push(range(run, end)))
    container.forEach((child, offset) => {
      const position = start + offset
      const end = position + child.nodeSize
      const isWhole = from <= position && end <= to
      if (end <= from || position >= to || (isWhole && !hasParts)) return
      endRun(position)
      addRuns(child, position + 1)
      run = end
    })
    endRun(Math.min(to, start + container.content.size))
  }
  addRuns(doc, 0)
  return [range($from.pos, $from.end()), ...between, range($to.start(), $to.pos)]
}

/** The position of the cell or column around a position. */
export function partAround($position: ResolvedPos): number | null {
  for (let depth = $position.depth; depth > 0; depth--)
    if (isMadeOfParts($position.node(depth - 1))) return $position.before(depth)
  return null
}

/** Makes every text selection that crosses the edge of a cell or column a `TextAcrossParts`. */
export function textAcrossParts(): Plugin {
  return new Plugin({
    appendTransaction(_transactions, _before, { selection, tr }) {
      if (!(selection instanceof TextSelection) || selection instanceof TextAcrossParts) return null
      // From a selected card, a click with Shift beside the text selects from a place without a line.
      const { $anchor, $head, empty } = TextSelection.between(selection.$anchor, selection.$head)
      if (empty || partAround($anchor) === partAround($head)) return null
      return tr.setSelection(new TextAcrossParts($anchor, $head))
    },
  })
}
