import { Extension } from '@tiptap/core'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { comesFromSharedDocument, inHistoryWith } from '../yjs/repairDocument.ts'

/** Keeps stored marks until the user types or moves the caret. ProseMirror clears them on every document change, remote ones included. */
export const KeepStoredMarks = Extension.create({
  name: 'keepStoredMarks',

  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, before, state) {
        let marks = before.storedMarks
        for (const transaction of transactions) {
          if (transaction.storedMarksSet) marks = transaction.storedMarks
          // The signs of a typed shortcut, such as "- ", go with the marks that they had.
          else if (transaction.getMeta('inputRule')) marks = before.selection.$from.marks()
          else if (typesOrMoves(transaction)) marks = null
        }
        if (!marks || state.storedMarks || !state.selection.empty) return null
        return inHistoryWith(transactions[0], state.tr.setStoredMarks(marks))
      },
    }),
  ],
})

/** Whether the user types or moves the caret with this transaction. Undo and redo do both. */
export function typesOrMoves(transaction: Transaction): boolean {
  if (transaction.getMeta(ySyncPluginKey)?.isUndoRedoOperation) return true
  if (comesFromSharedDocument(transaction)) return false
  return transaction.selectionSet || transaction.steps.some(step => step instanceof ReplaceStep)
}
