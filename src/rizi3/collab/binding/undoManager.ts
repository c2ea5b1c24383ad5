import { defaultDeleteFilter, defaultProtectedNodes, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

const histories = new WeakMap<Y.Doc, Y.UndoManager>()

/** The Y.UndoManager of a memo's Y.Doc. There is one for each, and it outlives every editor. */
export function undoManagerOf(yDoc: Y.Doc): Y.UndoManager {
  let history = histories.get(yDoc)
  if (!history) {
    history = new Y.UndoManager(yDoc.getXmlFragment('default'), {
      trackedOrigins: new Set([ySyncPluginKey]),
      deleteFilter: item => defaultDeleteFilter(item, defaultProtectedNodes),
      // Without it, the transaction meta "addToHistory" has no effect.
      captureTransaction: transaction => transaction.meta.get('addToHistory') !== false,
    })
    histories.set(yDoc, history)
  }
  return history
}
