import { Extension } from '@tiptap/core'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { comesFromSharedDocument, inHistoryWith } from '../yjs/repairDocument.ts'

/**
 * Keeps what a person switched on or off for the next letter, such as bold or a colour, until they write or move. The
 * framework forgets it with any change: somebody else's letter, an indent, the id that a new line gets.
 */
export const KeepTypingLooks = Extension.create({
  name: 'keepTypingLooks',

  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, before, state) {
        let looks = before.storedMarks
        for (const transaction of transactions) {
          if (transaction.storedMarksSet) looks = transaction.storedMarks
          else if (writesOrMoves(transaction)) looks = null
        }
        if (!looks || state.storedMarks || !state.selection.empty) return null
        return inHistoryWith(transactions[0], state.tr.setStoredMarks(looks))
      },
    }),
  ],
})

function writesOrMoves(transaction: Transaction): boolean {
  if (comesFromSharedDocument(transaction)) return false
  return transaction.selectionSet || transaction.steps.some(step => step instanceof ReplaceStep)
}
