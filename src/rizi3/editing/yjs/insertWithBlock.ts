import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { relativePositionAt } from './relativePositions.ts'

/**
 * Inserts what a block has turned into, as part of the undo step that brought that block: undo and redo take both, and
 * what the user has done since is undone first. Without such a step, it isn't undone at all.
 */
export function insertWithBlock({ state, view }: Editor, block: number, insertion: Transaction) {
  insertion.setMeta('addToHistory', false)
  const undoManager: Y.UndoManager | undefined = yUndoPluginKey.getState(state)?.undoManager
  const id = relativePositionAt(state, block)?.item
  const step = id && undoManager?.undoStack.find(({ insertions }) => Y.isDeleted(insertions, id))
  if (!step) return view.dispatch(insertion)
  const { clientID, store } = undoManager!.doc
  const clock = Y.getState(store, clientID)
  view.dispatch(insertion)
  const inserted = Y.createDeleteSet()
  inserted.clients.set(clientID, [{ clock, len: Y.getState(store, clientID) - clock }])
  step.insertions = Y.mergeDeleteSets([step.insertions, inserted])
}
