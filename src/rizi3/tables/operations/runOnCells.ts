import { type Command, EditorState, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'

/**
 * Runs a command of prosemirror-tables as part of a transaction, on the cells from `anchor` to `head`. The state that
 * the command sees has no plugins, so nothing is appended between the steps.
 */
export function runOnCells(
  transaction: Transaction,
  [anchor, head = anchor]: readonly [anchor: number, head?: number],
  command: Command,
): boolean {
  const { doc } = transaction
  const state = EditorState.create({ doc, selection: CellSelection.create(doc, anchor, head) })
  return command(state, result => {
    for (const step of result.steps) transaction.step(step)
    if (result.selectionSet) transaction.setSelection(result.selection.getBookmark().resolve(transaction.doc))
  })
}
