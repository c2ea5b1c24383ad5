import * as Y from 'yjs'

const updates = new WeakMap<Y.Doc, Uint8Array>()

/** Applies an update of the server. Meanwhile `deletedByServer` reads in it what the server had deleted. */
export function receiveUpdate(yDoc: Y.Doc, update: Uint8Array, apply: () => void) {
  updates.set(yDoc, update)
  try {
    apply()
  } finally {
    updates.delete(yDoc)
  }
}

/** What the update being applied names as deleted. Yjs itself deletes whatever stands in deleted elements, too. */
export function deletedByServer(yDoc: Y.Doc): Y.Transaction['deleteSet'] | null {
  const update = updates.get(yDoc)
  return update ? Y.decodeUpdate(update).ds : null
}
