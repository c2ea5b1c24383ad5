import * as Y from 'yjs'

interface Receiving {
  update: Uint8Array
  /** The server hasn't yet been told what this page changed without a connection. */
  isBeforeAnswer: boolean
}

const receiving = new WeakMap<Y.Doc, Receiving>()

/** Applies an update of the server. Meanwhile the functions below tell about it. */
export function receiveUpdate(yDoc: Y.Doc, update: Uint8Array, apply: () => void, isBeforeAnswer = false) {
  receiving.set(yDoc, { update, isBeforeAnswer })
  try {
    apply()
  } finally {
    receiving.delete(yDoc)
  }
}

/** What the update being applied names as deleted. Yjs itself deletes whatever stands in deleted elements, too. */
export function deletedByServer(yDoc: Y.Doc): Y.Transaction['deleteSet'] | null {
  const update = receiving.get(yDoc)?.update
  return update ? Y.decodeUpdate(update).ds : null
}

/** Whether nobody has heard yet of what this page changed without a connection. */
export function isBeforeAnswer(yDoc: Y.Doc): boolean {
  return receiving.get(yDoc)?.isBeforeAnswer === true
}
