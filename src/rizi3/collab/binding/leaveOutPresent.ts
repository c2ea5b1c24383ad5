import * as Y from 'yjs'
import { currentItems, type UndoStep } from './insertionsToUndo.ts'
import { childrenOf, deleteSetOf, idItemOf, idOf, typeOf } from './sharedItems.ts'

/**
 * Leaves out of an undo step the blocks that it would restore although they live on, as somebody else has moved them or
 * brought them back: they would stand twice. An empty one gives way.
 */
export function leaveOutPresent(transaction: Y.Transaction, step: UndoStep, needed: ReadonlySet<Y.Item>) {
  /** Elements may also have got their ids from this step. */
  const blockId = (item: Y.Item): unknown => {
    const id = idItemOf(item)
    return id && !removed.has(id) ? idOf(item) : undefined
  }
  const removed = currentItems(transaction, step.insertions)
  const restored = new Map<unknown, Y.Item>()
  Y.iterateDeletedStructs(transaction, step.deletions, item => {
    const id = item instanceof Y.Item && !Y.isDeleted(step.insertions, item.id) && blockId(item)
    if (id && !item.redone && !needed.has(item)) restored.set(id, item)
  })
  if (!restored.size) return
  const present = new Set<Y.Item>()
  const empty: Y.Item[] = []
  const visit = (item: Y.Item) => {
    const old = restored.get(blockId(item))
    if (old && !removed.has(item)) {
      if (isEmpty(item)) empty.push(item)
      else present.add(old)
    }
    if (!removed.has(item)) childrenOf(typeOf(item)!).filter(typeOf).forEach(visit)
  }
  childrenOf(transaction.doc.getXmlFragment('default') as Y.XmlElement)
    .filter(typeOf)
    .forEach(visit)
  if (empty.length) step.insertions = Y.mergeDeleteSets([step.insertions, deleteSetOf(empty)])
  if (present.size) step.deletions = without(transaction, step.deletions, present)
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

function isEmpty(item: Y.Item): boolean {
  const type = typeOf(item)
  if (!type) return false
  const children = childrenOf(type)
  return type.nodeName
    ? /^(paragraph|table)/.test(type.nodeName) && children.every(isEmpty)
    : !children.length
}
