import type * as Y from 'yjs'
import { hashText } from '../../../common/hashText.ts'

/**
 * Writes a repair that every client makes by itself, so that it is there once and not once for each of them. What is
 * written gets an author that follows from the place alone: to a shared document, the same author's same item is one.
 */
export function writeAsEveryone(place: Y.XmlFragment, write: () => void) {
  const yDoc = place.doc!
  const own = yDoc.clientID
  yDoc.clientID = hashText(describe(place))
  try {
    yDoc.transact(write)
  } finally {
    yDoc.clientID = own
  }
}

/** Names the place with everything that ever stood in it: a new item refers to its neighbours, deleted ones too. */
function describe(place: Y.XmlFragment): string {
  const words = [place._item ? nameOf(place._item) : 'root']
  for (let item = place._start; item; item = item.right) {
    // Clients join deleted neighbours into one item at different times.
    for (let unit = 0; unit < item.length; unit++) words.push(nameOf(item, unit), item.deleted ? '-' : '+')
  }
  return words.join(' ')
}

function nameOf({ id }: Y.Item, unit = 0): string {
  return `${id.client}.${id.clock + unit}`
}
