import type * as Y from 'yjs'

/**
 * Keeps an item from being freed once it is deleted, and what it stands in, as Yjs does for its undo steps. Those take an
 * item that is kept for one whose parents are, too.
 */
export function keepDeleted(item: Y.Item | null): void {
  if (!item || item.keep) return
  item.keep = true
  keepDeleted((item.parent as Y.XmlElement)._item)
}
