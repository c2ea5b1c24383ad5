import type { Transaction } from '@tiptap/pm/state'
import { selectionCell } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'

/**
 * Dispatches what `goToNextCell(1)` does. Where the next cell holds a picture or another card alone, the caret goes behind that:
 * ProseMirror finds no text there, and would stay.
 */
export function intoNextCell(view: EditorView) {
  return (transaction: Transaction) => {
    const $cell = selectionCell(view.state)
    let next = $cell.pos + $cell.nodeAfter!.nodeSize
    if (transaction.selection.from < next) {
      const { doc } = transaction
      // The next row may lie between.
      while (!doc.nodeAt(next)?.type.spec.tableRole?.endsWith('cell')) next++
      writeOnBehind(transaction, next + doc.nodeAt(next)!.nodeSize - 1)
    }
    view.dispatch(transaction)
  }
}
