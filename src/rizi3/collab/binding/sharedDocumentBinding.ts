import { Collaboration } from '@tiptap/extension-collaboration'
import type { Node, Schema } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import {
  getRelativeSelection,
  type ProsemirrorBinding,
  ySyncPlugin,
  ySyncPluginKey,
  yUndoPlugin,
  yUndoPluginKey,
} from '@tiptap/y-tiptap'
import type * as Y from 'yjs'
import { historyOf } from './history.ts'
import { keepCaretWithItsLetter } from './keepCaretWithItsLetter.ts'
import { crossedMovesIn } from './moves/crossedMoves.ts'
import { isWriteBackBlocked, watchForNewerContent } from './newerContent.ts'
import { refitSharedContent } from './refitSharedContent.ts'
import { keepSelections } from './selectionsInHistory.ts'
import { writeNodeToSharedElement } from './writeToSharedDocument.ts'

/**
 * Binds an editor to a memo's shared document, both ways. What a newer build wrote stays whole: types that this build
 * lacks are only missing from the view, and from then on the editor writes nothing back.
 */
export function sharedDocumentBinding(document: Y.Doc) {
  return Collaboration.extend({
    addProseMirrorPlugins() {
      return bindingPlugins(document, this.editor.schema)
    },
  }).configure({ document })
}

/** The editor plugins behind `sharedDocumentBinding`, in their order. */
export function bindingPlugins(document: Y.Doc, schema: Schema): Plugin[] {
  // Moves are recorded also while there is no connection.
  crossedMovesIn(document)
  const content = document.getXmlFragment('default')
  const sync = ySyncPlugin(content, {
    onInvalidContent() {
      if (!isWriteBackBlocked(document)) refitSharedContent(content, schema)
    },
  })
  const history = yUndoPlugin({ undoManager: historyOf(document) })
  keepSelections(history)

  return [
    // Stands before the binding, which must not meet newer content unprepared.
    new Plugin({
      view(view) {
        writeByBlock(ySyncPluginKey.getState(view.state)!.binding)
        return { destroy: watchForNewerContent(content, schema) }
      },
      filterTransaction: transaction =>
        !isWriteBackBlocked(document) ||
        !transaction.docChanged ||
        transaction.getMeta(ySyncPluginKey) !== undefined,
      props: { editable: () => !isWriteBackBlocked(document) },
    }),
    sync,
    new Plugin({
      view: view => ({ destroy: keepCaretWithItsLetter(ySyncPluginKey.getState(view.state)!.binding) }),
    }),
    history,
    // What an input rule replaced comes back with one undo, without the text typed before it.
    new Plugin({
      filterTransaction(transaction, state) {
        if (transaction.getMeta('inputRule')) yUndoPluginKey.getState(state)?.undoManager.stopCapturing()
        return true
      },
    }),
  ]
}

/**
 * Replaces how the published binding writes a local change. It compares neighbouring blocks by their content, so that
 * dragging a block can rewrite others, and two words typed at once into such a block end up as one torn one.
 */
function writeByBlock(binding: ProsemirrorBinding) {
  const inner = binding as unknown as { hasSharedContent: boolean }
  // It would also join neighbouring texts while it shows them, in changes that nobody could tell to be a move.
  Object.defineProperty(binding, 'pendingTextMerges', { get: () => [], set() {}, configurable: true })
  binding._prosemirrorChanged = (doc: Node) => {
    const { state } = binding.prosemirrorView!
    const { snapshot, prevSnapshot } = ySyncPluginKey.getState(state)!
    if (binding.invalidContentError || snapshot || prevSnapshot) return
    binding.doc.transact(() => {
      writeNodeToSharedElement(binding.type, doc, binding)
      inner.hasSharedContent ||= binding.type.length > 0
      binding.beforeTransactionSelection = getRelativeSelection(binding, state)
    }, ySyncPluginKey)
  }
}
