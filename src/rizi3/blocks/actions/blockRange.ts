import type { Editor, Range } from '@tiptap/core'
import { NodeSelection, type Transaction } from '@tiptap/pm/state'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { foldedSectionAt } from '../../editing/headings/foldState.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { GRID_BLOCK_DELETE_META } from './gridBlocks.ts'

/** The block that begins at a position, together with what a folded heading hides below it. */
export function getBlockRange(editor: Editor, position: number, extend = true): Range | null {
  if (editor.isDestroyed) return null
  const { state } = editor
  if (!(position >= 0 && position <= state.doc.content.size)) return null
  const node = state.doc.nodeAt(position)
  if (!node?.isBlock) return null
  const to = position + node.nodeSize
  const section = extend && node.type.name === 'heading' && foldedSectionAt(state, position)
  return { from: position, to: section ? section.to : to }
}

/**
 * Deletes whole blocks. Where a memo, cell or column would be left without any, an empty line takes their place. Whoever was
 * writing in them goes on there.
 */
export function deleteBlocks(transaction: Transaction, { from, to }: Range): Transaction {
  const { selection: before } = transaction
  const { parent } = transaction.doc.resolve(from)
  const first = transaction.doc.resolve(from).index()
  const last = transaction.doc.resolve(to).index()
  const line = parent.canReplace(first, last) ? null : parent.type.contentMatch.defaultType?.createAndFill()
  if (line) transaction.replaceWith(from, to, line)
  else transaction.delete(from, to)
  if (before.from < from || before.to > to) return transaction
  // ProseMirror may have selected the next card, or gone to the next cell or column.
  const { selection } = transaction
  const $place = transaction.doc.resolve(from)
  const hasLeft = $place.parent.type.spec.isolating && selection.from > $place.end()
  return selection instanceof NodeSelection || hasLeft ? writeOnBehind(transaction, from) : transaction
}

/** Deletes the block at a position, as a step of its own in the history. Answers whether it did. */
export function deleteBlockAt(editor: Editor, position: number): boolean {
  const range = getBlockRange(editor, position, false)
  if (!range || !editor.isEditable) return false
  const transaction = deleteBlocks(editor.state.tr, range)
    .scrollIntoView()
    .setMeta(GRID_BLOCK_DELETE_META, true)
  asOneUndoStep(editor, () => editor.view.dispatch(transaction))
  return true
}
