import * as Y from 'yjs'
import type { Copies } from './copies.ts'
import { blockAround, lineOf } from './lines.ts'
import { endOfLine, type PlaceInLine, placeBeside, writeAt } from './placeInLine.ts'
import { blockIdOf, idOf, isInside, type Key, keyOf, livingUnits, type Unit } from './sharedUnits.ts'
import { writeAsRepair } from './writeAsRepair.ts'

/** Brings letters, mentions and the like to where those around them have gone, and clears away what they leave. */
export class Forwarding {
  /** Where things have been written anew. */
  readonly forwarded: Copies = new Map()
  private readonly ways: readonly Copies[]
  private readonly document: Y.Doc
  private readonly doomed: Set<Key>

  /** The ways tell where things have gone, latest first. What is doomed will go too, so nothing is brought there. */
  constructor(document: Y.Doc, doomed: Set<Key>, ways: readonly Copies[]) {
    this.document = document
    this.doomed = doomed
    this.ways = [this.forwarded, ...ways]
  }

  /** Writes it next to its nearest neighbour that is still there, wherever that has gone. */
  forward(stray: Unit, isOwn: boolean) {
    const write = () => {
      for (const [source, copy] of writeAt(this.findPlace(stray), stray)) {
        this.forwarded.set(source, copy)
        if (source !== stray.key && this.doomed.has(source)) this.doomed.add(copy)
      }
    }
    if (isOwn) write()
    else writeAsRepair(this.document, write)
  }

  private findPlace(stray: Unit): PlaceInLine {
    const block = blockAround(stray)
    const line = lineOf(block)
    const index = line.findIndex(({ key }) => key === stray.key)
    const before = this.findLiving(line.slice(0, index).reverse())
    const neighbour = before ?? this.findLiving(line.slice(index + 1))
    const list = neighbour && ((this.itemOf(neighbour) as Y.Item).parent as Y.XmlText | Y.XmlElement)
    const place = list ? placeBeside(list, neighbour, before !== null) : this.endOfTwin(block)
    // Code is nothing but letters.
    const isCode = (place?.text.parent as Y.XmlElement | undefined)?.nodeName === 'codeBlock'
    return place && (stray.letter !== undefined || !isCode) ? place : this.newLineAt(block)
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

  /** The end of the block that stands where a deleted one was moved to, empty as that was. */
  private endOfTwin(block: Y.XmlElement): PlaceInLine | null {
    const id = block._item && blockIdOf({ item: block._item })
    if (!id) return null
    for (const twin of this.document.getXmlFragment('default').createTreeWalker(() => true)) {
      if (!(twin instanceof Y.XmlElement) || twin === block || twin.getAttribute('id') !== id) continue
      if (this.isLiving(keyOf(twin._item!.id))) return endOfLine(twin)
    }
    return null
  }

  /** A new line where the block was, or what held it. */
  private newLineAt(block: Y.XmlElement): PlaceInLine {
    const content = this.document.getXmlFragment('default')
    let item = block._item!
    while (item.parent !== content) item = (item.parent as Y.XmlElement)._item!
    const line = new Y.XmlElement('paragraph')
    content.insert(livingUnits(content).filter(unit => precedes(unit.item, item)).length, [line])
    return endOfLine(line)
  }

  /** Deletes something, and what held it once that is empty, if it was written for what went. */
  remove(key: Key, wasWrittenForIt: (block: Y.ID) => boolean) {
    const item = this.itemOf(key)
    if (!(item instanceof Y.Item) || item.deleted) return
    const list = item.parent as Y.XmlText | Y.XmlElement
    const units = livingUnits(list)
    const index = units.findIndex(unit => unit.key === key)
    list.delete(index, units[index].letter?.length ?? 1)
    const holder = list instanceof Y.XmlText ? (list.parent as Y.XmlElement) : list
    const isEmptied = holder.toArray().every(child => child instanceof Y.XmlText && !child.length)
    const id = isEmptied && holder._item?.id
    if (id && wasWrittenForIt(id)) this.remove(keyOf(id), wasWrittenForIt)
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
}

function precedes(one: Y.Item, other: Y.Item): boolean {
  for (let item = other.left; item; item = item.left) if (item === one) return true
  return false
}
