import * as Y from 'yjs'

/**
 * The id of a deleted character after somebody restored it with undo. Yjs restores content as new items, and only the
 * client that did so links the old item to them (`Item.redone`), so relative positions in the old text are lost to everybody
 * else. Null when the character was not deleted, or not restored.
 */
export function findRedone(yDoc: Y.Doc, character: Y.ID): Y.ID | null {
  if (Y.getState(yDoc.store, character.client) <= character.clock) return null
  const deleted = Y.getItem(yDoc.store, character)
  if (!(deleted instanceof Y.Item) || !deleted.deleted) return null
  let lastKnown: Y.ID | null = null
  for (const id of copiesOf(yDoc, deleted, character)) {
    const found = findRedone(yDoc, id) ?? id
    // Text that was typed in place of the old one can look like a restored copy, and may be deleted again.
    if (!Y.getItem(yDoc.store, found).deleted) return found
    lastKnown ??= found
  }
  return lastKnown
}

/** All restored copies, first the one that this client made: two users may both have undone the deletion. */
function* copiesOf(yDoc: Y.Doc, deleted: Y.Item, character: Y.ID): Generator<Y.ID> {
  const { id, redone } = deleted
  if (redone) yield Y.createID(redone.client, redone.clock + character.clock - id.clock)
  for (const copy of runsPutBefore(deleted, character)) {
    const offset = character.clock - copy.original
    if (offset < copy.length && isDeleted(yDoc, character.client, copy.original, copy.length))
      yield Y.createID(copy.client, copy.clock + offset)
  }
}

interface Run {
  client: number
  clock: number
  length: number
  /** The clock of the deleted character that it was inserted before. */
  original: number
}

/** Undo inserts the copy right before the deleted text. Edits inside the copy don't change the ids of the rest. */
function runsPutBefore({ parent }: Y.Item, character: Y.ID): Run[] {
  const runs: Run[] = []
  for (let item = (parent as Y.AbstractType<unknown>)._start; item; item = item.right) {
    const { id, length, rightOrigin } = item
    if (rightOrigin?.client !== character.client || rightOrigin.clock > character.clock) continue
    const run = runs.find(
      ({ client, clock, length, original }) =>
        original === rightOrigin.clock && client === id.client && clock + length === id.clock,
    )
    if (run) run.length += length
    else runs.push({ client: id.client, clock: id.clock, length, original: rightOrigin.clock })
  }
  return runs
}

/** Whether all these characters are deleted, as those of a restored copy are. */
function isDeleted(yDoc: Y.Doc, client: number, clock: number, length: number): boolean {
  const end = clock + length
  if (Y.getState(yDoc.store, client) < end) return false
  for (let at = clock; at < end; ) {
    const item = Y.getItem(yDoc.store, Y.createID(client, at)) as Y.AbstractStruct
    if (!item.deleted) return false
    at = item.id.clock + item.length
  }
  return true
}
