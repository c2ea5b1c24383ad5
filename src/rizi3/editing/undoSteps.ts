import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import { beginStep } from './asOneStep.ts'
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
        filterTransaction(transaction, state) {
          const isOwnEdit = transaction.docChanged && !comesFromSharedDocument(transaction)
          if (!isOwnEdit || transaction.getMeta('appendedTransaction')) return true
          const word: number | undefined = transaction.getMeta('composition')
          const history = yUndoPluginKey.getState(state)?.undoManager
          if (transaction.getMeta('uiEvent')) beginStep(state)
          else if (history?.lastChange && word && word === lastWord) history.lastChange = Date.now()
          lastWord = word
          return true
        },
      }),
    ]
  },
})
