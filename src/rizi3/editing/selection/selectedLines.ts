import { Extension } from '@tiptap/core'
import { deleteSelection } from '@tiptap/pm/commands'
import { type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isListItem } from '../commands/listItemAround.ts'

/** Whether nothing stands before the position in the block around it that has this depth. */
export function isAtStartOf(depth: number, $position: ResolvedPos): boolean {
  return $position.pos - $position.start(depth) === $position.depth - depth
}

/** Text that is selected over several lines. */
class LinesSelection extends TextSelection {
  override replace(tr: Transaction, content = Slice.empty) {
    const { $from, $to } = this
    // What is left of the last line keeps its type.
    if (content.size || !$to.nodeBefore || $to.nodeAfter) return super.replace(tr, content)
    const depth = $from.sharedDepth($to.pos) + 1
    const [first, last] = [$from.node(depth), $to.node(depth)]
    const areWhole = isAtStartOf(depth, $from) && $to.end(depth) - $to.pos === $to.depth - depth
    const areLines = first.type === last.type && (first.isTextblock || isListItem(first.type.name))
    const marks = $from.marksAcross($to)
    if (areWhole && !areLines) {
      // What is written or pasted in the place of a list and the lines below it is no item.
      const start = $from.before(depth)
      tr.replaceWith(start, $to.after(depth), tr.doc.type.schema.nodes.paragraph.create())
      tr.setSelection(TextSelection.create(tr.doc, start + 1))
    } else {
      tr.delete($from.pos, $to.pos)
      // The next words are a new task.
      const isItemGone = $from.pos === $from.start(-1) + 1 && $from.end(-1) < $to.pos
      if (isItemGone && $from.node(-1).attrs.checked) tr.setNodeAttribute($from.before(-1), 'checked', false)
    }
    if (marks) tr.ensureMarks(marks)
  }
}

/**
 * Leaves an empty line or item, with the caret, where selected lines are deleted or cut. ProseMirror takes a list along that is
 * selected as a whole, and the next words would go into the line below.
 */
export const SelectedLines = Extension.create({
  name: 'selectedLines',
  // Tiptap's own command doesn't call `Selection.replace`.
  addCommands: () => ({
    deleteSelection:
      () =>
      ({ state, dispatch }) =>
        deleteSelection(state, dispatch),
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(_transactions, _before, { selection, tr }) {
        const { $anchor, $head } = selection
        // Text across cells or columns has a class of its own.
        if (selection.constructor !== TextSelection || $anchor.sameParent($head)) return null
        return tr.setSelection(new LinesSelection($anchor, $head))
      },
    }),
  ],
})
