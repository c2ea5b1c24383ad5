import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import { startUndoStep } from './asOneUndoStep.ts'
import { comesFromSharedDocument } from './repairDocument.ts'

/**
 * Corrects the undo steps that Y.UndoManager forms by time: an IME composition is one step however long it takes, and a
 * paste, cut or drop never merges with the typing around it.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',

  addProseMirrorPlugins() {
    let lastComposition: number | undefined
    let isBehindPaste = false
    return [
      new Plugin({
        // Runs before y-tiptap writes the change into the Y.Doc, which happens in the view update.
        appendTransaction(transactions, _before, state) {
          for (const transaction of transactions) {
            if (!transaction.docChanged || transaction.getMeta('appendedTransaction')) continue
            if (comesFromSharedDocument(transaction)) continue
            const composition: number | undefined = transaction.getMeta('composition')
            const history = yUndoPluginKey.getState(state)?.undoManager
            const isPaste = Boolean(transaction.getMeta('uiEvent'))
            // Repairs of what was pasted belong to it. They don't scroll, as typing does.
            const isTypedBehind = isBehindPaste && transaction.scrolledIntoView
            if (isPaste || isTypedBehind) startUndoStep(state)
            else if (history?.lastChange && composition && composition === lastComposition)
              history.lastChange = Date.now()
            isBehindPaste = isPaste || (isBehindPaste && !isTypedBehind)
            lastComposition = composition
          }
          return null
        },
      }),
    ]
  },
})
