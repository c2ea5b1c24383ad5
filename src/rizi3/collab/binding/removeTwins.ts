import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'

/** What this page has written anew in each Y.Doc, by id. */
const ownCopies = new WeakMap<Y.Doc, Map<string, Y.Item>>()

/** Whether this page has written a block that was there before: it moved, or became something else. */
export function isOwnCopy(yDoc: Y.Doc, { _item }: Y.XmlElement): boolean {
  return ownCopies.get(yDoc)?.get(idOf(_item)!) === _item
}

/**
 * Keeps what two people move or convert at the same moment from standing twice. Yjs can't move: each page writes the block
 * anew, with the same id. Of two that hold the same, the page that wrote the earlier one by its Yjs id deletes that as soon as it
 * hears of the other. Returns what ends this.
 */
export function removeTwins(yDoc: Y.Doc): () => void {
  const copies = getOrAdd(ownCopies, yDoc, () => new Map())

  function look(transaction: Y.Transaction) {
    const { local, deleteSet, origin } = transaction
    if (!local && !copies.size) return
    const added = addedBlocks(transaction)
    if (!added.length) return
    if (local) {
      const gone = new Set<string | undefined>()
      Y.iterateDeletedStructs(transaction, deleteSet, item => void gone.add(idOf(item)))
      const isUndo = origin instanceof Y.UndoManager
      for (const item of added) if (isUndo || gone.has(idOf(item))) copies.set(idOf(item)!, item)
      return
    }
    const twins = new Map<unknown, [Y.Item, Y.Item][]>()
    for (const item of added) {
      const own = copies.get(idOf(item)!)
      if (!own || own === item || own.deleted || item.deleted || isLater(own, item)) continue
      // What stands in twins goes with them.
      const [around, other] = [own, item].map(each => (each.parent as Y.XmlElement)._item)
      if (around !== other && idOf(around) === idOf(other)) continue
      getOrAdd(twins, tableAround(own), () => []).push([own, item])
    }
    // A column must not stay in some rows only.
    const same = [...twins.values()].filter(pairs => pairs.every(pair => holdSame(...pair))).flat()
    if (!same.length) return
    yDoc.transact(transaction => {
      for (const [own] of same) if (!own.deleted) withEmptied(own).delete(transaction)
    })
  }

  yDoc.on('afterTransaction', look)
  return () => yDoc.off('afterTransaction', look)
}

/** The living elements with an id that a transaction brought. */
export function addedBlocks({ doc, beforeState, afterState }: Y.Transaction): Y.Item[] {
  const blocks: Y.Item[] = []
  for (const [client, end] of afterState) {
    const from = beforeState.get(client) ?? 0
    if (end <= from) continue
    const structs = doc.store.clients.get(client)!
    for (let at = Y.findIndexSS(structs, from); at < structs.length; at++) {
      const item = structs[at]
      if (item instanceof Y.Item && !item.deleted && idOf(item)) blocks.push(item)
    }
  }
  return blocks
}

export function idOf(item: Y.Item | Y.GC | null): string | undefined {
  const type = item instanceof Y.Item && item.content instanceof Y.ContentType ? item.content.type : null
  return type?._map.get('id')?.content.getContent()[0]
}

function tableAround({ parent }: Y.Item): unknown {
  const element = parent as Y.XmlElement
  return element._item && element.nodeName !== 'table' ? tableAround(element._item) : element
}

function holdSame(...pair: [Y.Item, Y.Item]): boolean {
  const [one, other] = pair.map(({ content }) =>
    ((content as Y.ContentType).type as Y.XmlElement).toArray().join(''),
  )
  return one === other
}

/** All pages agree on this. */
function isLater({ id }: Y.Item, { id: other }: Y.Item): boolean {
  return (id.client - other.client || id.clock - other.clock) > 0
}

/** The list, quote or columns that hold nothing else go, too. A table keeps its cells. */
function withEmptied(item: Y.Item): Y.Item {
  const { _item, length, nodeName } = item.parent as Y.XmlElement
  return _item && length === 1 && !nodeName.startsWith('table') ? withEmptied(_item) : item
}
