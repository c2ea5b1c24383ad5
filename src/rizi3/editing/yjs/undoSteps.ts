import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import { startUndoStep } from './asOneUndoStep.ts'
import { comesFromSharedDocument } from './repairDocument.ts'

/**
 * Makes one undo take back what people take for one thing, where the clock would part or join it: a word of an input
 * method, however long somebody chose, and what was pasted, cut or dropped.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',

  addProseMirrorPlugins() {
    let lastWord: number | undefined
    return [
      new Plugin({
        // Told of each change before it is written into the shared document, and which ones are only its consequences.
        appendTransaction(transactions, _before, state) {
          for (const transaction of transactions) {
            if (!transaction.docChanged || transaction.getMeta('appendedTransaction')) continue
            if (comesFromSharedDocument(transaction)) continue
            const word: number | undefined = transaction.getMeta('composition')
            const history = yUndoPluginKey.getState(state)?.undoManager
            if (transaction.getMeta('uiEvent')) startUndoStep(state)
            else if (history?.lastChange && word && word === lastWord) history.lastChange = Date.now()
            lastWord = word
          }
          return null
        },
      }),
    ]
  },
})
