import * as Y from 'yjs'
import { MEETING_CARD } from './attributes.ts'

/** The meeting cards of a memo in its Y.Doc, in their order. */
export function cardElementsIn(yDoc: Y.Doc): Y.XmlElement[] {
  const blocks = yDoc.getXmlFragment('default').createTreeWalker(() => true)
  return [...blocks].filter(
    (block): block is Y.XmlElement => block instanceof Y.XmlElement && block.nodeName === MEETING_CARD,
  )
}
