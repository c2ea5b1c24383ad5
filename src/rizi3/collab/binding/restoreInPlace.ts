import * as Y from 'yjs'
import type { UndoStep } from './insertionsToUndo.ts'

/**
 * Y.UndoManager puts letters back behind what stood before them. Where their line has itself been deleted and restored since,
 * that is a copy, to which `Item.redone` leads. But it leads to the first piece of a copy that was split, and to the first copy
 * of what was deleted and restored again. So while Yjs takes this step, each piece of the old line leads to its latest copy, of
 * the same length.
 */
export function restoreInPlace(transaction: Y.Transaction, { deletions }: UndoStep) {
  const { doc } = transaction
  const lines = new Set<Y.XmlText>()
  Y.iterateDeletedStructs(transaction, deletions, item => {
    if (item instanceof Y.Item && item.parent instanceof Y.XmlText && item.parent._item?.deleted)
      lines.add(item.parent)
  })
  const changed = new Map<Y.Item, Y.ID>()
  for (const line of lines)
    for (let item = line._start; item; item = item.right) {
      const { redone } = item
      if (!redone) continue
      // What was restored before the line was deleted is in this list itself, and may stand apart from the item.
      const isWithin = (Y.getItem(doc.store, redone) as Y.Item).parent === line
      const latest = isWithin ? null : latestCopy(transaction, item).id
      changed.set(item, redone)
      item.redone = latest
    }
  // Yjs has restored everything by then, and `currentItems` needs each copy on the way.
  doc.once('beforeObserverCalls', () => {
    for (const [item, redone] of changed) item.redone = redone
  })
}

/** Splits the item where its copies are split, and the copies where the item is. */
function latestCopy(transaction: Y.Transaction, item: Y.Item): Y.Item {
  const splitAfter = ({ id }: Y.Item, length: number) =>
    Y.getItemCleanStart(transaction, Y.createID(id.client, id.clock + length))
  let copy = item
  while (copy.redone) {
    copy = Y.getItemCleanStart(transaction, copy.redone)
    if (copy.length < item.length) splitAfter(item, copy.length)
    else if (copy.length > item.length) splitAfter(copy, item.length)
  }
  return copy
}
