import { Extension } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import { startUndoStep } from './asOneUndoStep.ts'
import { comesFromSharedDocument } from './repairDocument.ts'

/**
 * Corrects the undo steps that Y.UndoManager forms by time: an IME composition is one step however long it takes, a paste,
 * cut or drop never merges with the typing around it, and emptying a line never with what follows.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',

  addProseMirrorPlugins() {
    let lastComposition: number | undefined
    let hasStepEnded = false
    return [
      new Plugin({
        // Runs before y-tiptap writes the change into the Y.Doc, which happens in the view update.
        appendTransaction(transactions, before, state) {
          for (const transaction of transactions) {
            if (!transaction.docChanged || transaction.getMeta('appendedTransaction')) continue
            if (comesFromSharedDocument(transaction)) continue
            const composition: number | undefined = transaction.getMeta('composition')
            const history = yUndoPluginKey.getState(state)?.undoManager
            const isPaste = Boolean(transaction.getMeta('uiEvent'))
            // Repairs of what was pasted belong to it. They don't scroll, as typing does.
            const isTypedBehind = hasStepEnded && transaction.scrolledIntoView
            if (isPaste || isTypedBehind) startUndoStep(state)
            else if (history?.lastChange && composition && composition === lastComposition)
              history.lastChange = Date.now()
            const isEmptied = !composition && isLineEmptied(before, state)
            hasStepEnded = isPaste || isEmptied || (hasStepEnded && !isTypedBehind)
            lastComposition = composition
          }
          return null
        },
      }),
    ]
  },
})

/**
 * The next key may take the line out of its list or quote. If a colleague has written in it, undoing both at once would bring it
 * back with their letters alone.
 */
function isLineEmptied({ selection: before }: EditorState, { selection: after }: EditorState): boolean {
  const [$before, $after] = [before.$from, after.$from]
  return $before.start() === $after.start() && $before.parent.content.size > 0 && !$after.parent.content.size
}
