import type { EditorView } from '@tiptap/pm/view'
import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { type Copies, copiesMadeBy } from './copies.ts'
import { type Ids, idOf } from './sharedUnits.ts'

const histories = new WeakMap<Y.Doc, Y.UndoManager>()

/** The undo history of a shared document. There is one for each, and it outlives every editor. */
export function historyOf(document: Y.Doc): Y.UndoManager {
  const history = histories.get(document) ?? new DocumentHistory(document)
  histories.set(document, history)
  return history
}

type Step = Y.UndoManager['undoStack'][number]

class DocumentHistory extends Y.UndoManager {
  constructor(document: Y.Doc) {
    let latest: Y.Transaction
    super(document.getXmlFragment('default'), {
      trackedOrigins: new Set([ySyncPluginKey]),
      // What others have written into a block stays, and the block with it.
      deleteFilter: ({ content }) => !(content instanceof Y.ContentType && holdsText(content.type)),
      captureTransaction(transaction) {
        latest = transaction
        return transaction.meta.get('addToHistory') !== false
      },
    })
    const keepMoves = ({ stackItem }: { stackItem: Step }) => {
      const moves = movesOf(stackItem)
      for (const [source, copy] of copiesMadeBy(latest)) moves.set(source, copy)
      stackItem.meta.set(MOVES, moves)
    }
    this.on('stack-item-added', keepMoves)
    this.on('stack-item-updated', keepMoves)
  }

  override undo() {
    leaveWhatMovedOn(this.undoStack.at(-1), this.doc)
    return super.undo()
  }

  override redo() {
    leaveWhatMovedOn(this.redoStack.at(-1), this.doc)
    return super.redo()
  }
}

function holdsText(list: Y.AbstractType<unknown>): boolean {
  for (let item = list._start; item; item = item.right) {
    if (item.deleted) continue
    if (item.content instanceof Y.ContentString) return true
    if (item.content instanceof Y.ContentType && holdsText(item.content.type)) return true
  }
  return false
}

const MOVES = Symbol('moves')
const movesOf = (step: Step): Copies => step.meta.get(MOVES) ?? new Map()

/**
 * Taking back a move deletes the copy and restores the original. When somebody has moved or deleted the copy since, the
 * original must stay away, or it would be there twice.
 */
function leaveWhatMovedOn(step: Step | undefined, document: Y.Doc) {
  if (!step) return
  const moves = movesOf(step)
  // The change that the step came from goes on using the same set.
  step.deletions = Y.mergeDeleteSets([step.deletions])
  for (const source of moves.keys()) {
    let copy = source
    while (moves.has(copy)) copy = moves.get(copy)!
    if (!isThere(document, idOf(copy))) cutOut(step.deletions, idOf(source))
  }
}

/** Also when it was deleted and brought back, under another count of its author. */
function isThere(document: Y.Doc, id: Y.ID): boolean {
  const struct: Y.AbstractStruct = Y.getItem(document.store, id)
  if (!(struct instanceof Y.Item) || !struct.redone) return !struct.deleted
  const { client, clock } = struct.redone
  return isThere(document, Y.createID(client, clock + id.clock - struct.id.clock))
}

function cutOut(deletions: Ids, { client, clock }: Y.ID) {
  const ranges = deletions.clients.get(client) ?? []
  const at = ranges.findIndex(range => range.clock <= clock && clock < range.clock + range.len)
  if (at < 0) return
  const { clock: start, len } = ranges[at]
  const rest = [
    { clock: start, len: clock - start },
    { clock: clock + 1, len: start + len - clock - 1 },
  ]
  ranges.splice(at, 1, ...rest.filter(range => range.len > 0))
  if (!ranges.length) deletions.clients.delete(client)
}

/**
 * Keeps with each step of the history where the selection was, for the editor that is open. Stands in for the part of
 * the published undo plugin that ends the history together with its editor.
 */
export function selectionsInHistory(view: EditorView) {
  const { binding } = ySyncPluginKey.getState(view.state)!
  const { undoManager } = yUndoPluginKey.getState(view.state)!

  function keepSelection({ stackItem }: { stackItem: Step }) {
    const isReplay = undoManager.undoing || undoManager.redoing
    const before = isReplay
      ? binding.beforeTransactionSelection
      : yUndoPluginKey.getState(view.state)!.prevSel
    stackItem.meta.set(binding, before)
  }

  undoManager.on('stack-item-added', keepSelection)
  return { destroy: () => undoManager.off('stack-item-added', keepSelection) }
}
