import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { SMALL_IDS } from './keepCellPlaces.ts'
import { addedBlocks, elementOf, idOf } from './sharedItems.ts'

/** What this page has written anew in each Y.Doc, by id. */
const ownCopies = new WeakMap<Y.Doc, Map<string, Y.Item>>()

/** Whether this page has written a block that was there before: it moved, or became something else. */
export function isOwnCopy(yDoc: Y.Doc, { _item }: Y.XmlElement): boolean {
  return ownCopies.get(yDoc)?.get(idOf(_item)!) === _item
}

/**
 * Keeps what two people move or convert at the same moment from standing twice. Yjs can't move: each page writes the block
 * anew, with the same id. One of these pages deletes its own as soon as it hears of the other, unless people have written
 * different things in both. Returns what ends this.
 */
export function removeTwins(yDoc: Y.Doc): () => void {
  const copies = getOrAdd(ownCopies, yDoc, () => new Map())
  /**
   * For each copy, the first Yjs id among those that it replaced and its own. Others may have given way to any of them, so that
   * it must not give way to one of those.
   */
  const ranks = new WeakMap<Y.Item, Y.ID>()
  /** Own copies with those of others. Letters that both hold may still be on their way to one of them. */
  let twins: [Y.Item, Y.Item][] = []

  function look(transaction: Y.Transaction) {
    const { local, deleteSet, origin } = transaction
    // A memo that has just been opened brings many blocks, and deletes none.
    if (!local && !copies.size && !deleteSet.clients.size) return
    const added = addedBlocks(transaction)
    if (!added.length && !twins.length) return
    const replaced = new Map<string | undefined, Y.Item>()
    Y.iterateDeletedStructs(transaction, deleteSet, item => {
      if (idOf(item)) replaced.set(idOf(item), item as Y.Item)
    })
    for (const item of added) {
      const id = idOf(item)!
      const own = copies.get(id)
      const before = replaced.get(id)
      if (!before && !own && !(local && origin instanceof Y.UndoManager)) continue
      const rank = [before, local && own].map(each => each && ranks.get(each)).reduce<Y.ID>(first, item.id)
      ranks.set(item, rank)
      if (local) copies.set(id, item)
      else if (own && isBefore(item.id, ranks.get(own)!)) twins.push([own, item])
    }
    if (local) return
    twins = twins.filter(([own, other]) => !own.deleted && !other.deleted)
    if (!twins.length) return
    const tables = new Map<unknown, typeof twins>()
    for (const [own, other] of twins) {
      // What stands in twins goes with them.
      const [around, otherAround] = [own, other].map(each => (each.parent as Y.XmlElement)._item)
      if (around === otherAround || idOf(around) !== idOf(otherAround))
        getOrAdd(tables, tableAround(own), () => []).push([own, other])
    }
    // A column must not stay in some rows only.
    const same = [...tables.values()].filter(pairs => pairs.every(isSame)).flat()
    if (!same.length) return
    yDoc.transact(transaction => {
      for (const [own, other] of same) {
        if (own.deleted) continue
        if (!holdsAllOf(other, own)) addText(elementOf(own)!, elementOf(other)!)
        withEmptied(own).delete(transaction)
      }
    })
  }

  yDoc.on('afterTransaction', look)
  return () => yDoc.off('afterTransaction', look)
}

function tableAround({ parent }: Y.Item): unknown {
  const element = parent as Y.XmlElement
  return element._item && element.nodeName !== 'table' ? tableAround(element._item) : element
}

function isSame([own, other]: [Y.Item, Y.Item]): boolean {
  return holdsAllOf(other, own) || (holdsAllOf(own, other) && isLike(elementOf(own)!, elementOf(other)!))
}

type Shared = Y.XmlElement | Y.XmlText

/** Whether the second only lacks text. */
function isLike(one: Shared, other: Shared): boolean {
  if (!(one instanceof Y.XmlElement && other instanceof Y.XmlElement))
    return one.constructor === other.constructor
  // Somebody may have moved their cells since.
  if (one.getAttribute('id') !== other.getAttribute('id')) return false
  const [children, others] = [one, other].map(each => each.toArray() as Shared[])
  if (!others.length) return children.every(child => child instanceof Y.XmlText)
  return children.length === others.length && children.every((child, at) => isLike(child, others[at]))
}

/** Adds the letters that the second lacks. What others write there at this moment stays. */
function addText(from: Shared, to: Shared) {
  if (from instanceof Y.XmlElement && to instanceof Y.XmlElement) {
    const children = from.toArray() as Shared[]
    if (to.length) for (const [at, child] of children.entries()) addText(child, to.get(at) as Shared)
    else to.insert(0, children.map(child => child.clone()) as Y.XmlText[])
  } else if (from instanceof Y.XmlText && to instanceof Y.XmlText) {
    const partsOf = (text: Y.XmlText): { insert: string; attributes?: object }[] => text.toDelta()
    let text = partsOf(to)
      .map(({ insert }) => insert)
      .join('')
    let at = 0
    for (const { insert, attributes } of partsOf(from)) {
      for (const sign of insert) {
        if (!text.startsWith(sign, at)) {
          to.insert(at, sign, attributes)
          text = text.slice(0, at) + sign + text.slice(at)
        }
        at += sign.length
      }
    }
  }
}

/** Whether one holds all that the other does, in the same order. */
function holdsAllOf(one: Y.Item, other: Y.Item): boolean {
  const [text, part] = [one, other].map(item => elementOf(item)!.toArray().join(''))
  let length = 0
  for (const sign of text) if (sign === part[length]) length++
  return length === part.length
}

/**
 * Whether a copy stays rather than another one. All pages must agree on this. What moved goes before what was written anew in
 * its place (`keepCellPlaces`), and else the first of two neighbours stays: what others have put behind it belongs there.
 */
function isBefore(id: Y.ID, other: Y.ID): boolean {
  const [one, two] = [id, other].map(({ client }) => (client < SMALL_IDS ? client + 2 ** 32 : client))
  return (one - two || id.clock - other.clock) < 0
}

function first(id: Y.ID, other?: Y.ID | false): Y.ID {
  return other && isBefore(other, id) ? other : id
}

/** The list, quote or columns that hold nothing else go, too. A table keeps its cells. */
function withEmptied(item: Y.Item): Y.Item {
  const { _item, length, nodeName } = item.parent as Y.XmlElement
  return _item && length === 1 && !nodeName.startsWith('table') ? withEmptied(_item) : item
}
