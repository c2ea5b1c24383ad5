import * as Y from 'yjs'
import { isWriteBackBlocked } from './newerContent.ts'
import {
  blockIdOf,
  type Copies,
  copiesMadeBy,
  type DeleteSet,
  findCopies,
  idOf,
  isNewIn,
  type Key,
  keyOf,
  type List,
  listsTouchedBy,
  listsWith,
  type Unit,
  unitsOf,
} from './sharedUnits.ts'

/** A change of this client that the server has not acknowledged. */
interface LocalChange {
  /** This client's count before and after it. */
  since: number
  until: number
  deleted: DeleteSet
  copies: Copies
  /** Strayed letters that were written anew where they belong. Nobody deleted them, though they are gone. */
  forwarded: Copies
  /** What others had written into something that was moved here, each with the block that it was written into. */
  brought: Map<Key, Key>
}

const mended = new WeakMap<Y.Doc, CrossedMoves>()

/** The care for crossed moves in a document, over all its connections. */
export function crossedMovesIn(document: Y.Doc): CrossedMoves {
  const moves = mended.get(document) ?? new CrossedMoves(document)
  mended.set(document, moves)
  return moves
}

/**
 * Mends what goes wrong when two people change a block at once and one of them moves it: drags it, splits it, joins it to
 * another, makes a heading of it. A shared document can only delete a thing and write it anew. So what the other one wrote
 * into the original would be lost with it, and what both moved would be there twice.
 *
 * The one whose change reaches the server later does it, being the only one who gets the other's change before the
 * acknowledgement of their own. They take back their own copies, and bring strayed words to where they belong.
 */
class CrossedMoves {
  private readonly pending: LocalChange[] = []
  private readonly document: Y.Doc
  private incoming: Uint8Array | null = null
  private latest: LocalChange | null = null
  /** After connecting, one acknowledgement stands for everything written before. */
  private isComparing = false

  constructor(document: Y.Doc) {
    this.document = document
    document.on('afterTransaction', change => {
      if (change.local) this.noteLocalChange(change)
      else if (this.incoming) this.mendAfter(change)
    })
    document.on('update', (_update, _origin, _document, change) => {
      if (change.local && this.latest) this.pending.push(this.latest)
      this.latest = null
    })
  }

  /** To be told of each update from the server, just before it is applied. */
  receive(update: Uint8Array) {
    this.incoming = this.pending.length ? update : null
  }

  /** To be told of each acknowledgement, with the number of those that are still due. */
  acknowledge(due: number) {
    if (!this.isComparing) this.pending.shift()
    if (due > 0) return
    this.pending.length = 0
    this.isComparing = false
  }

  /** To be told when a new connection compares documents; the server knows this client's changes up to that count. */
  compare(known: number) {
    this.isComparing = true
    while (this.pending.length && this.pending[0].until <= known) this.pending.shift()
  }

  private noteLocalChange(change: Y.Transaction) {
    const { clientID } = this.document
    this.latest = {
      since: change.beforeState.get(clientID) ?? 0,
      until: change.afterState.get(clientID) ?? 0,
      deleted: change.deleteSet,
      copies: copiesMadeBy(change),
      forwarded: new Map(),
      brought: new Map(),
    }
    if (change.origin instanceof Mending) change.origin.describe(this.latest)
  }

  private mendAfter(change: Y.Transaction) {
    const { structs, ds } = Y.decodeUpdate(this.incoming!)
    this.incoming = null
    const couldCross = change.deleteSet.clients.size > 0 || this.pending.some(({ copies }) => copies.size > 0)
    if (!couldCross || this.isEcho(structs, ds) || isWriteBackBlocked(this.document)) return
    try {
      const mending = new Mending(change, ds, this.pending, this.isComparing)
      if (mending.isNeeded) this.document.transact(() => mending.run(), mending)
    } catch (error) {
      // The memo is in order, if perhaps not as its writers meant it; the connection must go on.
      console.error('[CrossedMoves]', error)
    }
  }

  /** The server sends every change to everybody, its author included. */
  private isEcho(structs: readonly Y.AbstractStruct[], deletes: DeleteSet): boolean {
    if (structs.length) return structs.every(({ id }) => id.client === this.document.clientID)
    // Before both sides have compared their documents, the server may know a change only by its deletions.
    if (this.isComparing) return this.pending.some(({ deleted }) => overlaps(deletes, deleted))
    const { since, until, deleted } = this.pending[0]
    // Of a mere deletion, the echo also names what others had written into the deleted place.
    return since === until && overlaps(deletes, deleted)
  }
}

/** One repair, after a change of somebody else that crossed changes of this client. */
class Mending {
  private readonly document: Y.Doc
  private readonly change: Y.Transaction
  private readonly theirDeletes: DeleteSet
  private readonly ownDeletes: DeleteSet
  private readonly ownSince: number
  /** What was moved here although they had moved or deleted it before. */
  private readonly doomed = new Set<Key>()
  /** Where things have gone, latest first. */
  private readonly moves: Copies[]
  private readonly strays: Unit[][]
  private readonly forwarded: Copies = new Map()
  private readonly brought = new Map<Key, Key>()

  constructor(
    change: Y.Transaction,
    theirDeletes: DeleteSet,
    pending: readonly LocalChange[],
    /** Whether the deletions are all that the server knows, and not only those of one change. */
    isWhole: boolean,
  ) {
    this.document = change.doc
    this.change = change
    this.theirDeletes = theirDeletes
    this.ownDeletes = Y.mergeDeleteSets(pending.map(({ deleted }) => deleted))
    this.ownSince = pending[0].since
    for (const { copies, forwarded, brought } of pending) {
      for (const [source, copy] of copies) {
        if (this.doomed.has(source) || this.theyDeleted(idOf(source))) this.doomed.add(copy)
      }
      for (const [source, copy] of forwarded) {
        if (this.doomed.has(source) || (!isWhole && this.theyDeleted(idOf(source)))) this.doomed.add(copy)
      }
      for (const [copy, block] of brought) {
        const isContested = Y.isDeleted(this.ownDeletes, idOf(block)) && this.theyDeleted(idOf(block))
        if (isContested) this.doomed.add(copy)
      }
    }

    const lists = new Set([...listsTouchedBy(change), ...listsWith(change.doc, this.ownDeletes)])
    for (const key of this.doomed) addListsIn(this.itemOf(key), lists)
    const theirCopies = findCopies(
      lists,
      ({ id }) => this.theyDeleted(id) && (this.justDied(id) || Y.isDeleted(this.ownDeletes, id)),
      ({ id }) => this.isTheirs(id) && !this.theyDeleted(id),
    )
    this.moves = [
      this.forwarded,
      theirCopies,
      ...pending.flatMap(({ copies, forwarded }) => [copies, forwarded]),
    ]
    this.strays = [...lists].map(unitsOf).filter(units => units.some(unit => this.isStray(unit)))
  }

  get isNeeded(): boolean {
    return this.strays.length > 0 || this.doomed.size > 0
  }

  run() {
    for (const units of this.strays) {
      units.forEach((unit, index) => {
        if (this.isStray(unit)) this.forward(units, index)
      })
    }
    for (const key of this.doomed) this.remove(key)
  }

  /** Tells what the repair moved, for those that follow before it is acknowledged. */
  describe(change: LocalChange) {
    change.forwarded = this.forwarded
    change.brought = this.brought
  }

  private readonly theyDeleted = (id: Y.ID) => Y.isDeleted(this.theirDeletes, id)
  private readonly justDied = (id: Y.ID) => Y.isDeleted(this.change.deleteSet, id)
  private readonly isOwn = (id: Y.ID) => id.client === this.document.clientID && id.clock >= this.ownSince
  private readonly isTheirs = (id: Y.ID) => id.client !== this.document.clientID && isNewIn(this.change, id)

  /** A letter that nobody meant to delete, in a place that is gone or about to go. */
  private isStray({ id, key, item, letter }: Unit): boolean {
    if (letter === undefined || this.doomed.has(key) || this.theyDeleted(id)) return false
    if (this.isOwn(id)) return this.justDied(id) || (!item.deleted && this.isInDoomed(item))
    return (
      this.isTheirs(id) && item.deleted && isInside(item, holder => Y.isDeleted(this.ownDeletes, holder.id))
    )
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
    place.text.insert(place.index, letter!, marks)
    const copy = livingUnits(place.text)[place.index].key
    this.forwarded.set(key, copy)
    if (!this.isOwn(id) && block._item) this.brought.set(copy, keyOf(block._item.id))
  }

  private findLiving(units: readonly Unit[]): Key | null {
    for (const { key } of units) {
      const living = this.isLiving(key) ? key : this.livingCopyOf(key)
      if (living) return living
    }
    return null
  }

  private livingCopyOf(key: Key): Key | null {
    for (const copies of this.moves) {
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

  private itemOf(key: Key): Y.AbstractStruct {
    return Y.getItem(this.document.store, idOf(key))
  }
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

function isInside(item: Y.Item, isIt: (holder: Y.Item) => boolean): boolean {
  const holder = (item.parent as List)._item
  return holder !== null && (isIt(holder) || isInside(holder, isIt))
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

function overlaps(one: DeleteSet, other: DeleteSet): boolean {
  return [...one.clients].some(([client, ranges]) =>
    other.clients
      .get(client)
      ?.some(({ clock, len }) =>
        ranges.some(range => range.clock < clock + len && clock < range.clock + range.len),
      ),
  )
}
