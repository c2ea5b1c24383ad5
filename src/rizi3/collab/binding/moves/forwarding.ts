import * as Y from 'yjs'
import { type Copies, endOfWay, forwardedIn } from './copies.ts'
import { blockAround, lineOf } from './lines.ts'
import { endOfLine, letterAt, type PlaceInLine, placeBeside, writeAt } from './placeInLine.ts'
import {
  blockIdOf,
  holdersOf,
  idOf,
  isNewIn,
  type Key,
  keyOf,
  livingUnits,
  type Unit,
} from './sharedUnits.ts'

/** Brings letters, mentions and the like to where those around them have gone, and clears away what they leave. */
export class Forwarding {
  private readonly document: Y.Doc
  private readonly forwarded: Copies
  /** Letters that stood side by side follow one another without a new search: a text written offline has thousands. */
  private last?: { item: Y.Item; clock: number; behind: PlaceInLine }

  /** Works within the change. What is doomed will go too, so nothing is brought there. */
  constructor(
    private readonly change: Y.Transaction,
    private readonly doomed: Set<Key>,
    private readonly movedTo: (key: Key) => Key | undefined,
  ) {
    this.document = change.doc
    this.forwarded = forwardedIn(change)
  }

  /** Writes it in the place of a double that is about to go, or next to its nearest neighbour, wherever that has gone. */
  forward(stray: Unit, doubles: readonly Key[] = []) {
    const { last } = this
    const goesOn = last?.item === stray.item && last.clock + 1 === stray.id.clock
    const place = goesOn ? last.behind : this.findPlace(stray, doubles)
    const behind = { ...place, index: place.index + (stray.letter?.length ?? 0) }
    this.last = { item: stray.item, clock: stray.id.clock, behind }
    // The second half of an emoji came with the first.
    if (stray.letter === '') return void this.forwarded.set(stray.key, letterAt(place.text, place.index - 1))
    for (const [source, copy] of writeAt(place, stray)) {
      if (source !== stray.key && this.doomed.has(source)) this.doomed.add(copy)
      else this.forwarded.set(source, copy)
    }
  }

  private findPlace(stray: Unit, doubles: readonly Key[]): PlaceInLine {
    const block = blockAround(stray)
    const line = lineOf(block)
    const index = line.findIndex(({ key }) => key === stray.key)
    const before = this.findLiving(line.slice(0, index).reverse())
    // What is brought along together stays together.
    const goesOn = before !== null && isNewIn(this.change, idOf(before))
    const double = goesOn ? undefined : doubles.find(key => this.hasPlace(key))
    const neighbour = double ?? before ?? this.findLiving(line.slice(index + 1))
    const list = neighbour && ((this.itemOf(neighbour) as Y.Item).parent as Y.XmlText | Y.XmlElement)
    const place = list ? placeBeside(list, neighbour, neighbour === before) : this.endOfTwin(block)
    // Code is nothing but letters.
    const isCode = (place?.text.parent as Y.XmlElement | undefined)?.nodeName === 'codeBlock'
    return place && (stray.letter !== undefined || !isCode) ? place : this.newLineAt(block)
  }

  private findLiving(units: readonly Unit[]): Key | null {
    for (const { key } of units) {
      const now = endOfWay(this.isLiving(key) ? key : (this.movedTo(key) ?? key), this.forwarded)
      if (this.isLiving(now)) return now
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

  private isLiving(key: Key): boolean {
    return !this.doomed.has(key) && this.hasPlace(key)
  }

  /** It is there, in blocks that stay. */
  private hasPlace(key: Key): boolean {
    const item = this.itemOf(key)
    if (!(item instanceof Y.Item) || item.deleted) return false
    return !holdersOf(item).some(({ id }) => this.doomed.has(keyOf(id)))
  }

  private itemOf(key: Key): Y.AbstractStruct {
    return Y.getItem(this.document.store, idOf(key))
  }
}

function precedes(one: Y.Item, other: Y.Item): boolean {
  for (let item = other.left; item; item = item.left) if (item === one) return true
  return false
}
