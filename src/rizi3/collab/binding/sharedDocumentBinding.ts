import { Collaboration } from '@tiptap/extension-collaboration'
import type { Schema } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import {
  type ProsemirrorBinding,
  ySyncPlugin,
  ySyncPluginKey,
  yUndoPlugin,
  yUndoPluginKey,
} from '@tiptap/y-tiptap'
import type * as Y from 'yjs'
import { bringToCopies } from './bringToCopies.ts'
import { registerForComposition } from './heldUpdates.ts'
import { keepCaretInText } from './keepCaretInText.ts'
import { blockWriteBack, isWriteBackBlocked, watchForNewerContent } from './newerContent.ts'
import { plainAtoms } from './plainAtoms.ts'
import { refitSharedContent } from './refitSharedContent.ts'
import { removeTwins } from './removeTwins.ts'
import { keepSelections } from './selectionsInHistory.ts'
import { splitDeletedCells } from './splitDeletedCells.ts'
import { undoManagerOf } from './undoManager.ts'
import { writeChangedBlocks } from './writeChangedBlocks.ts'

/** What each editor has drawn: by then, y-tiptap writes it, whatever else fails. */
const drawnStates = new WeakMap<EditorView, EditorState>()

/**
 * Tiptap's Collaboration extension, for memos that newer builds write in too: node and mark types that this build lacks
 * stay in the Y.Doc and are only missing from the view, and from then on the editor writes nothing back.
 */
export function sharedDocumentBinding(yDoc: Y.Doc) {
  return Collaboration.extend({
    addProseMirrorPlugins() {
      return bindingPlugins(yDoc, this.editor.schema)
    },
    // ProseMirror draws a change before y-tiptap can write it: where drawing throws, nothing is saved.
    dispatchTransaction({ transaction, next }) {
      const { view } = this.editor
      const { state } = view
      // What fails once may succeed the second time.
      for (const isLast of [false, true]) {
        try {
          return next(transaction)
        } catch (error) {
          const isDrawn = view.state !== state && drawnStates.get(view) === view.state
          // Whoever heard of the change failed, not the change.
          if (isDrawn || view.isDestroyed) return reportError(error)
          if (view.state.doc === state.doc) throw error
          try {
            view.updateState(state)
          } catch {
            // Then the memo stays as far as it was drawn.
          }
          if (isLast) refuseText(ySyncPluginKey.getState(state)!.binding, error)
          else reportError(error)
        }
      }
    },
  }).configure({ document: yDoc })
}

/** The ProseMirror plugins of `sharedDocumentBinding`, in their order. */
export function bindingPlugins(yDoc: Y.Doc, schema: Schema): Plugin[] {
  const content = yDoc.getXmlFragment('default')
  const sync = ySyncPlugin(content, {
    onInvalidContent() {
      if (!isWriteBackBlocked(yDoc)) refitSharedContent(content, schema)
    },
  })
  keepStepOpen(sync)
  const history = yUndoPlugin({ undoManager: undoManagerOf(yDoc) })
  keepSelections(history)

  return [
    // Before the sync plugin: its observer must have extended the schema when y-tiptap renders a change.
    new Plugin({
      view(view) {
        const { binding } = ySyncPluginKey.getState(view.state)!
        guardBinding(binding)
        return {
          update: ({ state }) => void drawnStates.set(view, state),
          destroy: watchForNewerContent(content, schema),
        }
      },
      filterTransaction: transaction =>
        !isWriteBackBlocked(yDoc) ||
        !transaction.docChanged ||
        transaction.getMeta(ySyncPluginKey) !== undefined,
      props: { editable: () => !isWriteBackBlocked(yDoc) },
    }),
    sync,
    registerForComposition(yDoc),
    new Plugin({
      view(view) {
        const { binding } = ySyncPluginKey.getState(view.state)!
        const ends = [
          removeTwins(binding),
          splitDeletedCells(binding),
          keepCaretInText(binding),
          bringToCopies(binding),
        ]
        return {
          destroy() {
            for (const end of ends) end()
          },
        }
      },
    }),
    history,
    plainAtoms(),
    // An input rule is an undo step of its own, as in the published extension.
    new Plugin({
      filterTransaction(transaction, state) {
        if (transaction.getMeta('inputRule')) yUndoPluginKey.getState(state)?.undoManager.stopCapturing()
        return true
      },
    }),
  ]
}

/**
 * Keeps the words that this user types one undo step while others write. After a remote change, y-tiptap would end the step with
 * the next transaction that isn't one, such as that which draws a colleague's caret.
 */
function keepStepOpen({ spec }: Plugin) {
  const { apply } = spec.state!
  spec.state!.apply = function (...change) {
    return { ...apply.apply(this, change), isChangeOrigin: true }
  }
}

/** Where the shared document can't be drawn or written, the memo takes no text, which it couldn't save. */
function guardBinding(binding: ProsemirrorBinding) {
  const write = writeChangedBlocks(binding)
  const guarded =
    <Values extends unknown[]>(act: (...values: Values) => void) =>
    (...values: Values) => {
      try {
        act.apply(binding, values)
      } catch (error) {
        refuseText(binding, error)
      }
    }
  binding._prosemirrorChanged = guarded(doc => {
    // y-tiptap writes at every view update, and would delete what this build can't draw.
    if (!isWriteBackBlocked(binding.doc)) binding.doc.transact(() => write(doc), ySyncPluginKey)
  })
  binding._forceRerender = guarded(binding._forceRerender)
  Object.assign(binding, { _observeFunction: guarded(binding._observeFunction) })
}

function refuseText({ doc }: ProsemirrorBinding, error: unknown) {
  console.error('[memo] the shared document cannot be drawn or written', error)
  blockWriteBack(doc, { name: 'doc', kind: 'node' })
}
