import * as Y from 'yjs'
import { keepDeleted } from './keepDeleted.ts'
import { deleteSetOf, itemsOf, textOf } from './sharedItems.ts'

/**
 * What somebody else has just moved of the text that this page had written: turned into something else, split off or joined.
 * Yjs can't move, so that it is deleted, and a copy inserted.
 */
export function textMovedByOthers(transaction: Y.Transaction): Y.Transaction['deleteSet'] | null {
  const { local, deleteSet, beforeState, afterState, doc } = transaction
  if (local || !deleteSet.clients.has(doc.clientID)) return null
  const lines = new Set<Y.XmlElement>()
  Y.iterateDeletedStructs(transaction, deleteSet, item => {
    if (item.id.client === doc.clientID && isText(item)) lines.add(item.parent as Y.XmlElement)
  })
  if (!lines.size) return null

  const arrived = deleteSetOf(
    [...afterState].flatMap(([client, clock]) => {
      const known = beforeState.get(client) ?? 0
      return clock > known ? [{ id: Y.createID(client, known), length: clock - known }] : []
    }),
  )
  const writtenLines = new Set<Y.XmlElement>()
  Y.iterateDeletedStructs(transaction, arrived, item => {
    if (isText(item) && !item.deleted) writtenLines.add(item.parent as Y.XmlElement)
  })
  const copies = [...writtenLines].map(line =>
    textOf(itemsOf(line).filter(item => !item.deleted && Y.isDeleted(arrived, item.id))),
  )
  const moved = [...lines].flatMap(line => {
    const gone = itemsOf(line).filter(item => isText(item) && Y.isDeleted(deleteSet, item.id))
    return copies.some(copy => copy.includes(textOf(gone))) ? gone : []
  })
  // Yjs would free it now, and undo couldn't find it.
  for (const item of moved) keepDeleted(item)
  return moved.length ? deleteSetOf(moved) : null
}

function isText(item: Y.Item | Y.GC): item is Y.Item {
  return item instanceof Y.Item && item.content instanceof Y.ContentString
}
