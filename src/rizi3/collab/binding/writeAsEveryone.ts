import type * as Y from 'yjs'
import { hashText } from '../../../common/hashText.ts'
import { withClientId } from './withClientId.ts'

/**
 * Writes what several clients add by themselves, such as a repair, so that it exists once and not once per client. During the
 * write the Y.Doc has a client id that follows from the parent's content alone: all clients then create items with the same
 * ids, and Yjs takes these for one. `written` names what else the new items hold.
 */
export function writeAsEveryone(parent: Y.XmlFragment, write: () => void, written = '') {
  writeUnderSharedId(parent.doc!, describe(parent) + written, write)
}

/** The same for other parts of the Y.Doc: `key` names the write and all that its items refer to. */
export function writeUnderSharedId(yDoc: Y.Doc, key: string, write: () => void) {
  withClientId(yDoc, hashText(key), () => yDoc.transact(write))
}

/** Lists all items that the parent ever had: a new item refers to its neighbours, deleted ones included. */
function describe(parent: Y.XmlFragment): string {
  const words = [parent._item ? nameOf(parent._item) : 'root']
  for (let item = parent._start; item; item = item.right) {
    // Clients merge neighbouring deleted items at different times.
    for (let unit = 0; unit < item.length; unit++) words.push(nameOf(item, unit), item.deleted ? '-' : '+')
  }
  return words.join(' ')
}

function nameOf({ id }: Y.Item, unit = 0): string {
  return `${id.client}.${id.clock + unit}`
}
