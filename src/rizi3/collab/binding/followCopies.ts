import * as Y from 'yjs'
import { isLine } from './insertionsToUndo.ts'
import { addedBlocks, elementOf, idOf, itemsOf } from './sharedItems.ts'

/**
 * Yjs can't move: a colleague who moves a block writes it anew, with the same id. This tells the old one so, as undo does with
 * what it restores. Then undo puts back into the copy what it had taken from the old one, such as the cell of a deleted column.
 * Returns what each transaction is given to.
 */
export function followCopies(): (transaction: Y.Transaction) => void {
  /** The old blocks of each copy. */
  const followed = new Map<Y.Item, Y.Item[]>()
  return transaction => {
    const { local, deleteSet } = transaction
    if (local) return
    const moved = new Map<string | undefined, Y.Item>()
    Y.iterateDeletedStructs(transaction, deleteSet, item => {
      if (!(item instanceof Y.Item) || !idOf(item)) return
      // Only what undo needs is kept. What stood in it tells the places.
      const needed = item.keep ? [item, ...itemsOf(elementOf(item)!)] : followed.has(item) ? [item] : []
      for (const each of needed) if (!each.redone && !isLine(each)) moved.set(idOf(each), each)
    })
    for (const copy of moved.size ? addedBlocks(transaction) : []) {
      const latest = moved.get(idOf(copy))
      if (!latest) continue
      const old = [...(followed.get(latest) ?? []), latest]
      for (const each of old) each.redone = copy.id
      followed.delete(latest)
      followed.set(copy, old)
    }
    for (const [copy, old] of followed) {
      if (!Y.isDeleted(deleteSet, copy.id)) continue
      // Yjs frees it now, and undo must not look for it.
      for (const each of old) each.redone = null
      followed.delete(copy)
    }
  }
}
