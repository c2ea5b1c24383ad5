import * as Y from 'yjs'

/**
 * Where deleted text is that somebody has brought back with undo. It comes as new letters, and only the page in which
 * that was done knows which ones they are; to all others, places in the old text would be lost. Null when the letter is
 * still there or gone for good.
 */
export function findRedone(yDoc: Y.Doc, letter: Y.ID): Y.ID | null {
  if (Y.getState(yDoc.store, letter.client) <= letter.clock) return null
  const deleted = Y.getItem(yDoc.store, letter)
  if (!(deleted instanceof Y.Item) || !deleted.deleted) return null
  let lastKnown: Y.ID | null = null
  for (const id of copiesOf(yDoc, deleted, letter)) {
    const found = findRedone(yDoc, id) ?? id
    // What only looked like a copy, as a word that was typed in place of the old one, may be gone again.
    if (!Y.getItem(yDoc.store, found).deleted) return found
    lastKnown ??= found
  }
  return lastKnown
}

/** This page's own copy comes first. Where two people brought the letter back, the other one's may be the one that stays. */
function* copiesOf(yDoc: Y.Doc, deleted: Y.Item, letter: Y.ID): Generator<Y.ID> {
  const { id, redone } = deleted
  if (redone) yield Y.createID(redone.client, redone.clock + letter.clock - id.clock)
  for (const copy of runsPutBefore(deleted, letter)) {
    const offset = letter.clock - copy.original
    if (offset < copy.length && isDeleted(yDoc, letter.client, copy.original, copy.length))
      yield Y.createID(copy.client, copy.clock + offset)
  }
}

interface Run {
  client: number
  clock: number
  length: number
  /** The letter before which it was put. */
  original: number
}

/** Undo puts text back right before the deleted one. Letters deleted or typed in the copy since have not changed its ids. */
function runsPutBefore({ parent }: Y.Item, letter: Y.ID): Run[] {
  const runs: Run[] = []
  for (let item = (parent as Y.AbstractType<unknown>)._start; item; item = item.right) {
    const { id, length, rightOrigin } = item
    if (rightOrigin?.client !== letter.client || rightOrigin.clock > letter.clock) continue
    const run = runs.find(
      ({ client, clock, length, original }) =>
        original === rightOrigin.clock && client === id.client && clock + length === id.clock,
    )
    if (run) run.length += length
    else runs.push({ client: id.client, clock: id.clock, length, original: rightOrigin.clock })
  }
  return runs
}

/** A copy is made of nothing but deleted letters. Text that somebody typed there seldom is that short. */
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
