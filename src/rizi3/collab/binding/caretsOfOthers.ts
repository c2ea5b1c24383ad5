import * as Y from 'yjs'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'
import { readRelativePosition } from '../anchors/commentAnchor.ts'

/** Where the others in a shared document have their carets, as far as this page has heard. */
export function caretsOfOthers(yDoc: Y.Doc): Y.AbsolutePosition[] {
  return [...awarenessStatesOf(yDoc)].flatMap(([client, state]) => {
    const head = client === yDoc.clientID ? null : readRelativePosition(state?.cursor?.head)
    return (head && Y.createAbsolutePositionFromRelativePosition(head, yDoc)) ?? []
  })
}
