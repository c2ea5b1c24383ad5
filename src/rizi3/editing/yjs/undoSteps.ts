import { Extension } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import { startUndoStep } from './asOneUndoStep.ts'
import { comesFromSharedDocument } from './repairDocument.ts'

/**
 * Corrects the undo steps that Y.UndoManager forms by time: an IME composition is one step however long it takes, a paste,
 * cut or drop never merges with the typing around it, emptying a line never with what follows, and of what is typed without a
 * pause, one undo takes back about a sentence.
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
            const isTypedBehind = transaction.scrolledIntoView && (hasStepEnded || isLong(before))
            if (composition && composition === lastComposition) {
              if (history?.lastChange) history.lastChange = Date.now()
            } else if (isPaste || isTypedBehind) startUndoStep(state)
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

/** Whether the last undo step has inserted enough, and the next letter begins a word. */
function isLong(state: EditorState): boolean {
  if (/[\p{L}\p{N}]$/u.test(state.selection.$from.nodeBefore?.text ?? '')) return false
  const step = yUndoPluginKey.getState(state)?.undoManager.undoStack.at(-1)
  const inserted = [...(step?.insertions.clients.values() ?? [])].flat()
  return inserted.reduce((length, { len }) => length + len, 0) > 100
}

/**
 * The next key may take the line out of its list or quote. If a colleague has written in it, undoing both at once would bring it
 * back with their letters alone.
 */
function isLineEmptied({ selection: before }: EditorState, { selection: after }: EditorState): boolean {
  const [$before, $after] = [before.$from, after.$from]
  return $before.start() === $after.start() && $before.parent.content.size > 0 && !$after.parent.content.size
}
