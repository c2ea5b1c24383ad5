import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { bringToRestored } from './bringToRestored.ts'
import { followCopies } from './followCopies.ts'
import { currentItems, insertionsToUndo, type UndoStep } from './insertionsToUndo.ts'
import { restoreInPlace } from './restoreInPlace.ts'
import { addIds, deleteSetOf, idOf, typeOf } from './sharedItems.ts'
import { textMovedByOthers } from './textMovedByOthers.ts'

const histories = new WeakMap<Y.Doc, Y.UndoManager>()

/** The Y.UndoManager of a memo's Y.Doc. There is one for each, and it outlives every editor. */
export function undoManagerOf(yDoc: Y.Doc): Y.UndoManager {
  let history = histories.get(yDoc)
  if (!history) {
    history = new MemoUndoManager(yDoc.getXmlFragment('default'), {
      trackedOrigins: new Set([ySyncPluginKey]),
      // Without it, the transaction meta "addToHistory" has no effect.
      captureTransaction: transaction => transaction.meta.get('addToHistory') !== false,
      // Or an attribute that two people set at once would be left without a value: see `leaveOutReplaced`.
      ignoreRemoteMapChanges: true,
    })
    histories.set(yDoc, history)
  }
  return history
}

/** Drops the latest undo steps if nothing is left of them, as of what was typed to open a menu. */
export function dropEmptySteps(yDoc: Y.Doc) {
  const history = undoManagerOf(yDoc)
  const isGone = (item: Y.Item) => {
    const text = typeOf(item)
    return item.deleted || (text instanceof Y.XmlText && !text.length)
  }
  const isEmpty = ({ insertions, deletions }: UndoStep) =>
    yDoc.transact(
      transaction =>
        [...currentItems(transaction, insertions)].every(isGone) &&
        [...currentItems(transaction, deletions)].every(({ id }) => Y.isDeleted(insertions, id)),
    )
  while (history.undoStack.length && isEmpty(history.undoStack.at(-1)!)) {
    history.undoStack.pop()
    // Else the next change would join the step before.
    history.stopCapturing()
  }
}

/**
 * Takes back one's own work only: elements in which others have written since stay, or turn back with their words. One
 * call takes one step, and returns null where nothing was left of it.
 */
class MemoUndoManager extends Y.UndoManager {
  /** One's own text that lives on as a copy, which others have made. */
  private movedOn = Y.createDeleteSet()

  constructor(...args: ConstructorParameters<typeof Y.UndoManager>) {
    super(...args)
    this.doc.on('afterTransaction', followCopies())
    this.doc.on('afterTransaction', transaction => {
      const moved = textMovedByOthers(transaction)
      if (moved) this.movedOn = Y.mergeDeleteSets([this.movedOn, moved])
    })
  }

  override undo() {
    return this.takeStep(this.undoStack, () => super.undo())
  }

  override redo() {
    return this.takeStep(this.redoStack, () => super.redo())
  }

  /**
   * Y.UndoManager would also stop keeping the lines that these steps have changed. Other steps may restore text there: once a
   * colleague has deleted such a line, undo would throw.
   */
  override clear(undoStackCleared = true, redoStackCleared = true) {
    if (undoStackCleared) this.undoStack = []
    if (redoStackCleared) this.redoStack = []
    this.emit('stack-cleared', [{ undoStackCleared, redoStackCleared }])
  }

  private takeStep(stack: UndoStep[], take: () => UndoStep | null): UndoStep | null {
    const step = stack.at(-1)
    if (!step) return null
    const own = this.doc.transact(transaction => insertionsToUndo(transaction, step, this.movedOn))
    if (!own) return stack.pop()!
    step.insertions = own.insertions
    this.doc.transact(transaction => leaveOutReplaced(transaction, step))
    this.doc.once('beforeTransaction', transaction => restoreInPlace(transaction, step))
    const release = stopAfterOne(stack)
    const { deleteFilter } = this
    // Y.UndoManager calls it once it has restored what the step deleted, in the same transaction.
    this.deleteFilter = item => {
      this.deleteFilter = deleteFilter
      for (const [copy, { redone }] of own.copies)
        if (redone) bringToRestored(typeOf(Y.getItem(this.doc.store, redone) as Y.Item)!, copy, own)
      this.deleteAll(step.insertions)
      return deleteFilter(item)
    }
    try {
      return take() ?? (own.isPartial ? step : null)
    } finally {
      this.deleteFilter = deleteFilter
      release()
    }
  }

  /** Restoring text within an item splits it, and Y.UndoManager would delete only the first part. */
  private deleteAll(insertions: UndoStep['insertions']) {
    this.doc.transact(transaction =>
      Y.iterateDeletedStructs(transaction, insertions, item => {
        if (item instanceof Y.Item) item.delete(transaction)
      }),
    )
  }
}

/**
 * Leaves out of an undo step what it would restore beside something newer: blocks that live on, as others have moved them, and
 * attributes that others have set since.
 */
function leaveOutReplaced(transaction: Y.Transaction, step: UndoStep) {
  const own = currentItems(transaction, step.insertions)
  const present = new Set<unknown>()
  addIds(transaction.doc.getXmlFragment('default'), present)
  for (const item of own) if (!item.deleted && item.parentSub) present.delete(item.content.getContent()[0])
  const replaced = new Set<Y.Item>()
  Y.iterateDeletedStructs(transaction, step.deletions, item => {
    if (!(item instanceof Y.Item) || item.parentSub === null) return
    let element = item.parent as Y.XmlElement
    // An id that went before its block belongs to another one by now: the block comes back without it.
    const id = idOf(element._item)
    const [value] = item.content.getContent()
    if (present.has(value)) replaced.add(id === value ? element._item! : item)
    while (element._item?.redone)
      element = typeOf(Y.getItem(transaction.doc.store, element._item.redone) as Y.Item)!
    const latest = element._map.get(item.parentSub)
    if (latest && !latest.deleted && !own.has(latest)) replaced.add(item)
  })
  if (replaced.size) step.deletions = without(transaction, step.deletions, replaced)
}

export function without(
  transaction: Y.Transaction,
  deletions: UndoStep['deletions'],
  items: ReadonlySet<unknown>,
): UndoStep['deletions'] {
  const rest: (Y.Item | Y.GC)[] = []
  Y.iterateDeletedStructs(transaction, deletions, item => {
    if (!items.has(item)) rest.push(item)
  })
  return deleteSetOf(rest)
}

/**
 * Where Y.UndoManager changes nothing, it goes on to the next step by itself. Until the returned function is called, it
 * finds nothing behind the top step, which others still see there.
 */
function stopAfterOne(stack: UndoStep[]): () => void {
  const rest: UndoStep[] = []
  let pops = 0
  stack.pop = () => {
    if (pops++ === 0) return Array.prototype.pop.call(stack)
    rest.push(...stack.splice(0))
    return { insertions: Y.createDeleteSet(), deletions: Y.createDeleteSet(), meta: new Map() }
  }
  return () => {
    Reflect.deleteProperty(stack, 'pop')
    stack.unshift(...rest)
  }
}
