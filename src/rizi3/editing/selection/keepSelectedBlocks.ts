import { Extension } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, Plugin, Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { getCardId } from '../blockTypes.ts'
import { gapCursorLike } from '../keyboard/gapCursor.ts'
import { findBlock } from '../yjs/relativePositions.ts'
import { comesFromSharedDocument } from '../yjs/repairDocument.ts'

/**
 * Keeps a selected block, table cells or a caret between blocks as they are while others write. When somebody deletes the
 * block, a caret stays in its place: the binding would select the block after it, and Delete would take that one.
 */
export const KeepSelectedBlocks = Extension.create({
  name: 'keepSelectedBlocks',

  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, before, state) {
        if (!transactions.some(comesFromSharedDocument) || transactions.some(isUndoOrRedo)) return null
        const selection = afterOthers(before, state)
        return selection.eq(state.selection) ? null : state.tr.setSelection(selection)
      },
    }),
  ],
})

function isUndoOrRedo(transaction: Transaction): boolean {
  return transaction.getMeta(ySyncPluginKey)?.isUndoRedoOperation === true
}

function afterOthers({ selection: before }: EditorState, { selection, doc }: EditorState): Selection {
  if (before instanceof CellSelection) return sameCells(before, doc) ?? caretNear(selection)
  if (before instanceof GapCursor) return sameGap(before, doc) ?? selection
  if (!(selection instanceof NodeSelection)) return selection
  const selected = before instanceof NodeSelection ? before.node : null
  if (selected && isSame(selected, selection.node)) return selection
  const place = find(doc, selected)
  return place === null ? caretNear(selection) : NodeSelection.create(doc, place)
}

function sameCells({ $anchorCell, $headCell }: CellSelection, doc: Node): Selection | null {
  const [anchor, head] = [$anchorCell, $headCell].map(cell => find(doc, cell.nodeAfter))
  const areThere = anchor !== null && head !== null
  const areInOneTable = areThere && doc.resolve(anchor).node(-1) === doc.resolve(head).node(-1)
  return areInOneTable ? CellSelection.create(doc, anchor, head) : null
}

/** The caret between two blocks stays above the lower one, or else below the upper one. */
function sameGap(before: GapCursor, doc: Node): Selection | null {
  const { nodeBefore, nodeAfter } = before.$from
  const above = find(doc, nodeBefore)
  const place = find(doc, nodeAfter) ?? (above === null ? null : above + doc.nodeAt(above)!.nodeSize)
  return place === null ? null : gapCursorLike(before, doc.resolve(place))
}

function isSame(one: Node, other: Node): boolean {
  return one.type === other.type && getCardId(one) === getCardId(other)
}

function find(doc: Node, block: Node | null): number | null {
  return (block && findBlock(doc, getCardId(block))?.position) ?? null
}

function caretNear({ $from }: Selection): Selection {
  return Selection.findFrom($from, 1, true) ?? Selection.findFrom($from, -1, true) ?? new GapCursor($from)
}
