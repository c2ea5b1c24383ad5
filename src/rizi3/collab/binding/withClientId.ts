import type * as Y from 'yjs'

/** Writes into the Y.Doc under another client id. What several clients insert in one place stands in the order of their ids. */
export function withClientId(yDoc: Y.Doc, clientId: number, write: () => void) {
  const own = yDoc.clientID
  yDoc.clientID = clientId
  try {
    write()
  } finally {
    yDoc.clientID = own
  }
}
