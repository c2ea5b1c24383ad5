import * as Y from 'yjs'
import type { UndoStep } from './insertionsToUndo.ts'

/**
 * Y.UndoManager restores letters behind the copy of what stood before them. In a line that has itself been deleted and restored
 * since, it finds that by `redone`, which names only the first piece of a copy that was split, and the oldest of several. So
 * until this transaction calls its observers, `redone` of each piece of such a line names its latest copy, of the same length.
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
      // What was restored within the line stands there, and newer letters may stand in between.
      const isWithin = (Y.getItem(doc.store, redone) as Y.Item).parent === line
      const latest = isWithin ? null : latestCopy(transaction, item).id
      changed.set(item, redone)
      item.redone = latest
    }
  doc.once('beforeObserverCalls', () => {
    for (const [item, redone] of changed) item.redone = redone
  })
}

/** Where the copy is split, it splits the item, too, and the other way round. */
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
