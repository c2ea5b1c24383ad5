import * as Y from 'yjs'
import type { UndoStep } from './insertionsToUndo.ts'

/**
 * Where Yjs restores text of a line that was deleted and has come back, it looks for the letter before it: from the old line,
 * `redone` leads to its copy. Where that has been split, merged or restored itself since, Yjs would go on behind another letter.
 * This leads each piece of old lines to just its own, latest copy, until the returned function is called.
 */
export function leadToCopies(transaction: Y.Transaction, { deletions }: UndoStep): () => void {
  const { store } = transaction.doc
  const lines = new Set<Y.XmlText>()
  Y.iterateDeletedStructs(transaction, deletions, item => {
    if (item instanceof Y.Item && item.parent instanceof Y.XmlText && item.parent._item?.deleted)
      lines.add(item.parent)
  })
  const led: { id: Y.ID; length: number; redone: Y.ID }[] = []
  for (const line of lines) {
    let latestLine = line._item!
    while (latestLine.redone) latestLine = Y.getItem(store, latestLine.redone) as Y.Item
    for (let item = line._start; item; item = item.right) {
      const { id, redone } = item
      if (!redone || Y.isDeleted(deletions, id)) continue
      let { length } = item
      let latest: Y.ID | null = null
      for (let next: Y.ID | null = redone; next; ) {
        const copy = Y.getItem(store, next) as Y.Item | Y.GC
        const offset: number = next.clock - copy.id.clock
        length = Math.min(length, copy.length - offset)
        // What was restored within the old line stands beside it there, and leads on by itself.
        if (!(copy instanceof Y.Item) || copy.parent === line) break
        if ((copy.parent as Y.XmlText)._item === latestLine) latest = next
        next = copy.redone && Y.createID(copy.redone.client, copy.redone.clock + offset)
      }
      splitBehind(transaction, id, length)
      if (latest) splitBehind(transaction, latest, length)
      led.push({ id, length, redone })
      item.redone = latest
    }
  }
  return () => {
    for (const { id, length, redone } of led) {
      for (let offset = 0; offset < length; ) {
        const piece = Y.getItem(store, Y.createID(id.client, id.clock + offset)) as Y.Item | Y.GC
        if (piece instanceof Y.Item) piece.redone = Y.createID(redone.client, redone.clock + offset)
        offset += piece.length
      }
    }
  }
}

function splitBehind(transaction: Y.Transaction, { client, clock }: Y.ID, length: number) {
  const end = clock + length
  const last = Y.getItem(transaction.doc.store, Y.createID(client, end - 1)) as Y.Item | Y.GC
  if (last.id.clock + last.length > end) Y.getItemCleanStart(transaction, Y.createID(client, end))
}
