import * as Y from 'yjs'
import { type Copies, endOfWay, findCopies, lettersIn, runsIn, textOf } from './copies.ts'
import {
  blockIdOf,
  type Ids,
  idOf,
  isIn,
  isInside,
  isNewIn,
  type Key,
  keyOf,
  type List,
  listsTouchedBy,
  listsWith,
  type Unit,
  union,
  unitsOf,
} from './sharedUnits.ts'

/** A change made here that the server does not know yet, as far as this client can tell. */
export interface PendingChange {
  written: Ids
  deleted: Ids
  copies: Copies
  /** What others had moved when it repaired that. */
  theirs?: Copies
  /** The first of the changes that it repairs. */
  mends?: PendingChange
  /** Over a link that was lost before the acknowledgement. */
  wasSent: boolean
  /**
   * Whether it, or what it repairs, reached the server without an acknowledgement before the link was lost. Then what the
   * server knows to be deleted may have been deleted by this very change.
   */
  isLate: boolean
}

/**
 * One repair, after a change of somebody else that crossed pending changes of this client. What both moved stays where they
 * have put it; letters that one side wrote into what the other moved or deleted are brought to where that is now.
 */
export class Mending {
  /** The first of the pending changes. */
  readonly first: PendingChange
  /** Where they have moved things. */
  readonly theirCopies: Copies
  /** Where strayed letters have been written anew. */
  readonly forwarded: Copies = new Map()

  private readonly document: Y.Doc
  private readonly change: Y.Transaction
  private readonly theirDeletes: Ids
  private readonly pending: readonly PendingChange[]
  private readonly ownWritten: Ids
  private readonly ownDeletes: Ids
  private readonly lateWritten: Ids
  private readonly lateDeletes: Ids
  /** What the server knows to be deleted from this client. */
  private readonly knownDeletes: Ids
  private readonly ownCopies: Copies
  /** Copies of what the other side had moved or deleted, and letters that are written anew elsewhere. */
  private readonly doomed = new Set<Key>()
  /** Blocks that they moved after they had been deleted here. They go unless something else stands in them. */
  private readonly unwanted = new Set<Key>()
  /** All that is known of where things have gone, latest first. */
  private readonly ways: Copies[]
  private readonly strays: { units: Unit[]; indexes: number[] }[]

  constructor(
    change: Y.Transaction,
    theirDeletes: Ids,
    pending: readonly PendingChange[],
    arrivedDeletes: Ids,
  ) {
    const late = pending.filter(({ isLate }) => isLate)
    this.first = pending[0]
    this.document = change.doc
    this.change = change
    this.theirDeletes = theirDeletes
    this.pending = pending
    this.ownWritten = union(pending.map(({ written }) => written))
    this.ownDeletes = union(pending.map(({ deleted }) => deleted))
    this.lateWritten = union(late.map(({ written }) => written))
    this.lateDeletes = union(late.map(({ deleted }) => deleted))
    this.knownDeletes = union([arrivedDeletes, this.lateDeletes])
    this.ownCopies = new Map(pending.flatMap(({ copies }) => [...copies]))

    const lists = new Set([...listsTouchedBy(change), ...listsWith(change.doc, this.ownDeletes)])
    this.theirCopies = findCopies(
      lists,
      ({ id }) => this.theyDeleted(id) && (this.justDied(id) || isIn(this.ownDeletes, id)),
      ({ id }) => this.isTheirs(id) && !this.theyDeleted(id),
    )
    this.findForwarded([...lists].map(unitsOf))
    this.ways = [
      this.forwarded,
      this.theirCopies,
      ...pending.flatMap(({ copies, theirs }) => (theirs ? [copies, theirs] : [copies])),
    ]
    this.findDoomedHere()
    this.findUnwantedThere()
    for (const key of this.doomed) addListsIn(this.itemOf(key), lists)
    this.strays = this.findStrays([...lists].map(unitsOf))
  }

  get isNeeded(): boolean {
    return this.strays.length > 0 || this.doomed.size > 0 || this.unwanted.size > 0
  }

  run() {
    for (const { units, indexes } of this.strays) for (const index of indexes) this.forward(units, index)
    for (const key of this.doomed) this.remove(key)
    for (const key of this.unwanted) {
      if (this.isHollow({ key, item: this.itemOf(key) as Y.Item })) this.remove(key)
    }
  }

  /** Finds letters deleted here that somebody else, who didn't know, brought to another place in a repair. */
  private findForwarded(lists: Unit[][]) {
    const written = lists.flatMap(units =>
      runsIn(units.filter(({ id }) => isForwarded(id) && this.isTheirs(id))),
    )
    if (!written.length) return
    const deleted = lists.flatMap(units =>
      runsIn(lettersIn(units).filter(({ id }) => isIn(this.ownDeletes, id))),
    )
    for (const to of written) {
      const from = deleted.find(run => textOf(run) === textOf(to) && !this.theirCopies.has(run[0].key))
      from?.forEach((unit, index) => void this.theirCopies.set(unit.key, to[index].key))
    }
  }

  private findDoomedHere() {
    for (const { copies, isLate } of this.pending) {
      for (const [source, copy] of copies) {
        const mayBeOurs = isLate || isIn(this.knownDeletes, idOf(source))
        const isGone = mayBeOurs ? this.theirCopies.has(source) : this.theyDeleted(idOf(source))
        if (isGone || this.doomed.has(source)) this.doomed.add(copy)
      }
    }
  }

  private findUnwantedThere() {
    const deletedByPerson = union(this.pending.flatMap(({ mends, deleted }) => (mends ? [] : deleted)))
    for (const [source, copy] of this.theirCopies) {
      if (!isIn(deletedByPerson, idOf(endOfWay(source, this.ownCopies)))) continue
      const isLetter = (this.itemOf(copy) as Y.Item).content instanceof Y.ContentString
      if (isLetter) this.doomed.add(copy)
      else this.unwanted.add(copy)
    }
  }

  private findStrays(lists: Unit[][]) {
    const movedHere = new Map(
      [...this.ownCopies].filter(([source]) => this.isLiving(endOfWay(source, this.ownCopies))),
    )
    return lists.flatMap(units => {
      const wanted = units.filter(({ key }) => !this.doomed.has(key))
      const left = new Set([
        ...leftBehind(wanted, movedHere, this.isTheirs),
        ...leftBehind(wanted, this.theirCopies, this.isOwn),
      ])
      const indexes = units.flatMap((unit, index) => (left.has(unit) || this.isStray(unit) ? index : []))
      for (const { key } of left) this.doomed.add(key)
      return indexes.length ? { units, indexes } : []
    })
  }

  private readonly theyDeleted = (id: Y.ID) => isIn(this.theirDeletes, id)
  private readonly justDied = (id: Y.ID) => isIn(this.change.deleteSet, id)
  private readonly isOwn = (id: Y.ID) => isIn(this.ownWritten, id)
  private readonly isTheirs = (id: Y.ID) => isNewIn(this.change, id)

  /** A letter that nobody meant to delete, in a place that is gone or about to go. */
  private isStray({ id, key, item, letter }: Unit): boolean {
    if (letter === undefined || this.doomed.has(key)) return false
    const isLate = this.theyDeleted(id)
    if (isLate && this.theirCopies.has(key)) return false
    if (this.isOwn(id)) {
      if (isLate) return this.justDied(id) && isIn(this.lateWritten, id)
      return this.justDied(id) || (!item.deleted && this.isInDoomed(item))
    }
    const deletes = isLate ? this.lateDeletes : this.ownDeletes
    return this.isTheirs(id) && item.deleted && isInside(item, holder => isIn(deletes, holder.id))
  }

  private isInDoomed(item: Y.Item): boolean {
    return isInside(item, holder => this.doomed.has(keyOf(holder.id)))
  }

  /** Writes a stray letter next to its nearest neighbour that is still there, wherever that has gone. */
  private forward(units: readonly Unit[], index: number) {
    const { key, id, item, letter, marks } = units[index]
    const before = this.findLiving(units.slice(0, index).reverse())
    const neighbour = before ?? this.findLiving(units.slice(index + 1))
    const block = (item.parent as Y.XmlText).parent as Y.XmlElement
    const place = neighbour
      ? this.placeOf(neighbour, before ? 1 : 0)
      : (this.endOfTwin(block) ?? this.newLineAt(block))
    const write = () => place.text.insert(place.index, letter!, marks)
    if (this.isOwn(id)) write()
    else writeAsRepair(this.document, write)
    const copy = livingUnits(place.text)[place.index].key
    this.forwarded.set(key, copy)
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

  private isLiving(key: Key): boolean {
    const item = this.itemOf(key)
    return !this.doomed.has(key) && item instanceof Y.Item && !item.deleted && !this.isInDoomed(item)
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
      if (!(twin instanceof Y.XmlElement) || twin.getAttribute('id') !== id) continue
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

  /** Deletes a doomed letter or block, and the block that was written here for it once it is empty. */
  private remove(key: Key) {
    const item = this.itemOf(key)
    if (!(item instanceof Y.Item) || item.deleted) return
    const list = item.parent as Y.XmlText | Y.XmlFragment
    list.delete(
      livingUnits(list).findIndex(unit => unit.key === key),
      1,
    )
    const block = list.parent
    if (!(list instanceof Y.XmlText) || list.length || !(block instanceof Y.XmlElement)) return
    if (block.length === 1 && this.isOwn(block._item!.id)) this.remove(keyOf(block._item!.id))
  }

  /** Whether nothing is left in an unwanted block. */
  private isHollow({ key, item }: Pick<Unit, 'key' | 'item'>): boolean {
    if (!(item.content instanceof Y.ContentType)) return false
    const { type } = item.content
    if (type instanceof Y.XmlText) return type.length === 0
    return this.unwanted.has(key) && livingUnits(type as Y.XmlElement).every(unit => this.isHollow(unit))
  }

  private itemOf(key: Key): Y.AbstractStruct {
    return Y.getItem(this.document.store, idOf(key))
  }
}

/** Authors below this are repairs; people get theirs at random from a range that is 64 times as wide. */
const REPAIRS = 2 ** 26
const isForwarded = ({ client }: Y.ID) => client < REPAIRS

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

function livingUnits(list: Y.XmlText | Y.XmlFragment): Unit[] {
  return unitsOf(list as unknown as List).filter(({ item }) => !item.deleted)
}

function endOf(block: Y.XmlElement): { text: Y.XmlText; index: number } {
  const last = block.length ? block.get(block.length - 1) : null
  if (last instanceof Y.XmlText) return { text: last, index: last.length }
  const text = new Y.XmlText()
  block.insert(block.length, [text])
  return { text, index: 0 }
}

/** New letters that stand alone where one side wrote them, because the other moved those around them elsewhere. */
function leftBehind(units: readonly Unit[], moved: Copies, isNew: (id: Y.ID) => boolean): Unit[] {
  const isSettled = ({ id, key, item }: Unit) => moved.has(key) || (!item.deleted && !isNew(id))
  let neighbour = units.find(isSettled)
  return units.filter(unit => {
    if (isSettled(unit)) neighbour = unit
    return unit !== neighbour && unit.letter && !unit.item.deleted && neighbour && moved.has(neighbour.key)
  })
}

function precedes(one: Y.Item, other: Y.Item): boolean {
  for (let item = other.left; item; item = item.left) if (item === one) return true
  return false
}

function addListsIn(struct: Y.AbstractStruct, lists: Set<List>) {
  if (!(struct instanceof Y.Item) || struct.deleted || !(struct.content instanceof Y.ContentType)) return
  const list = struct.content.type as unknown as List
  lists.add(list)
  for (let item = list._start; item; item = item.right) addListsIn(item, lists)
}
