import * as Y from 'yjs'
import type { Copies } from './copies.ts'
import { blockIdOf, idOf, isInside, type Key, keyOf, type List, type Unit, unitsOf } from './sharedUnits.ts'

/** Brings letters to where those around them have gone, and clears away what they leave. */
export class Forwarding {
  /** Where the letters have been written anew. */
  readonly forwarded: Copies = new Map()
  private readonly ways: readonly Copies[]
  private readonly document: Y.Doc
  private readonly doomed: ReadonlySet<Key>

  /** The ways tell where things have gone, latest first. What is doomed will go too, so nothing is brought there. */
  constructor(document: Y.Doc, doomed: ReadonlySet<Key>, ways: readonly Copies[]) {
    this.document = document
    this.doomed = doomed
    this.ways = [this.forwarded, ...ways]
  }

  /** Writes a letter next to its nearest neighbour that is still there, wherever that has gone. */
  forward(units: readonly Unit[], index: number, isOwn: boolean) {
    const { key, item, letter, marks } = units[index]
    const before = this.findLiving(units.slice(0, index).reverse())
    const neighbour = before ?? this.findLiving(units.slice(index + 1))
    const block = (item.parent as Y.XmlText).parent as Y.XmlElement
    const place = neighbour
      ? this.placeOf(neighbour, before ? 1 : 0)
      : (this.endOfTwin(block) ?? this.newLineAt(block))
    const write = () => place.text.insert(place.index, letter!, marks)
    if (isOwn) write()
    else writeAsRepair(this.document, write)
    this.forwarded.set(key, livingUnits(place.text)[place.index].key)
  }

  isLiving(key: Key): boolean {
    const item = this.itemOf(key)
    return !this.doomed.has(key) && item instanceof Y.Item && !item.deleted && !this.isInDoomed(item)
  }

  isInDoomed(item: Y.Item): boolean {
    return isInside(item, holder => this.doomed.has(keyOf(holder.id)))
  }

  itemOf(key: Key): Y.AbstractStruct {
    return Y.getItem(this.document.store, idOf(key))
  }

  /** Deletes a letter or a block, and the block around it once that is empty, if it was written for what went. */
  remove(key: Key, wasWrittenForIt: (block: Y.ID) => boolean) {
    const item = this.itemOf(key)
    if (!(item instanceof Y.Item) || item.deleted) return
    const list = item.parent as Y.XmlText | Y.XmlFragment
    list.delete(
      livingUnits(list).findIndex(unit => unit.key === key),
      1,
    )
    const block = list.parent
    if (!(list instanceof Y.XmlText) || list.length || !(block instanceof Y.XmlElement)) return
    const { id } = block._item!
    if (block.length === 1 && wasWrittenForIt(id)) this.remove(keyOf(id), wasWrittenForIt)
  }

  private findLiving(units: readonly Unit[]): Key | null {
    for (const { key } of units) {
      const living = this.isLiving(key) ? key : this.livingCopyOf(key)
      if (living) return living
    }
    return null
  }

  private livingCopyOf(key: Key): Key | null {
    for (const copies of this.ways) {
      const copy = copies.get(key)
      const living = copy && (this.isLiving(copy) ? copy : this.livingCopyOf(copy))
      if (living) return living
    }
    return null
  }

  private placeOf(key: Key, shift: number) {
    const text = (this.itemOf(key) as Y.Item).parent as Y.XmlText
    return { text, index: livingUnits(text).findIndex(unit => unit.key === key) + shift }
  }

  /** The end of the block that stands where a deleted one was moved to, empty as that was. */
  private endOfTwin(block: Y.XmlElement) {
    const id = block._item && blockIdOf({ item: block._item })
    if (!id) return null
    for (const twin of this.document.getXmlFragment('default').createTreeWalker(() => true)) {
      if (!(twin instanceof Y.XmlElement) || twin === block || twin.getAttribute('id') !== id) continue
      if (this.isLiving(keyOf(twin._item!.id))) return endOf(twin)
    }
    return null
  }

  /** A new line where the block was, or what held it. */
  private newLineAt(block: Y.XmlElement) {
    const content = this.document.getXmlFragment('default')
    let item = block._item!
    while (item.parent !== content) item = (item.parent as Y.XmlElement)._item!
    const line = new Y.XmlElement('paragraph')
    content.insert(livingUnits(content).filter(unit => precedes(unit.item, item)).length, [line])
    return endOf(line)
  }
}

/** Letters that stand alone where they were written, because those around them, or their empty line, were moved elsewhere. */
export function leftBehind(units: readonly Unit[], moved: Copies, isNew: (id: Y.ID) => boolean): Unit[] {
  const isSettled = ({ id, key, item }: Unit) => moved.has(key) || (!item.deleted && !isNew(id))
  let neighbour = units.find(isSettled)
  return units.filter(unit => {
    if (isSettled(unit)) neighbour = unit
    if (unit === neighbour || !unit.letter || unit.item.deleted) return false
    return neighbour ? moved.has(neighbour.key) : isInside(unit.item, ({ id }) => moved.has(keyOf(id)))
  })
}

/** Authors below this are repairs; people get theirs at random from a range that is 64 times as wide. */
const REPAIRS = 2 ** 26
export const isForwarded = ({ client }: Y.ID) => client < REPAIRS

/**
 * Of a word that is typed while its block is moved, the one who moves it brings the beginning to the new place, and the
 * typist the end. Of two who write in one place at the same time, the one with the smaller number comes first.
 */
function writeAsRepair(document: Y.Doc, write: () => void) {
  const own = document.clientID
  document.clientID = own % REPAIRS
  write()
  document.clientID = own
}

export function livingUnits(list: Y.XmlText | Y.XmlFragment): Unit[] {
  return unitsOf(list as unknown as List).filter(({ item }) => !item.deleted)
}

function endOf(block: Y.XmlElement): { text: Y.XmlText; index: number } {
  const last = block.length ? block.get(block.length - 1) : null
  if (last instanceof Y.XmlText) return { text: last, index: last.length }
  const text = new Y.XmlText()
  block.insert(block.length, [text])
  return { text, index: 0 }
}

function precedes(one: Y.Item, other: Y.Item): boolean {
  for (let item = other.left; item; item = item.left) if (item === one) return true
  return false
}
