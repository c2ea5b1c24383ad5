import * as Y from 'yjs'
import { type Copies, endOfWay, findCopies, lettersIn, runsIn, textOf } from './copies.ts'
import { Forwarding, isForwarded, leftBehind, livingUnits } from './forwarding.ts'
import {
  type Ids,
  idOf,
  isIn,
  isInside,
  isNewIn,
  type Key,
  listsIn,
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
  readonly places: Forwarding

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
  /** Copies that are gone, of what stands elsewhere. */
  private readonly lostCopies = new Set<Key>()
  private readonly strays: { units: Unit[]; indexes: number[] }[]

  constructor(
    change: Y.Transaction,
    theirDeletes: Ids,
    pending: readonly PendingChange[],
    arrivedDeletes: Ids,
  ) {
    const late = pending.filter(({ isLate }) => isLate)
    this.first = pending[0]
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
    this.places = new Forwarding(change.doc, this.doomed, [
      this.theirCopies,
      ...pending.flatMap(({ copies, theirs }) => (theirs ? [copies, theirs] : [copies])),
    ])
    this.findDoomedHere()
    this.findLostCopies([...lists].map(unitsOf))
    this.findUnwantedThere()
    for (const key of this.doomed) for (const list of listsIn(this.places.itemOf(key))) lists.add(list)
    this.strays = this.findStrays([...lists].map(unitsOf))
  }

  get isNeeded(): boolean {
    return this.strays.length > 0 || this.doomed.size > 0 || this.unwanted.size > 0
  }

  run() {
    const { places } = this
    for (const { units, indexes } of this.strays)
      for (const index of indexes) places.forward(units, index, this.isOwn(units[index].id))
    for (const key of this.doomed) places.remove(key, this.isOwn)
    for (const key of this.unwanted) {
      if (this.isHollow({ key, item: places.itemOf(key) as Y.Item })) places.remove(key, this.isOwn)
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

  /**
   * Finds letters that they had moved into a block that went when it was moved here. They are not lost when they stand where
   * their originals were moved: no one can tell any more which of the two moves came first.
   */
  private findLostCopies(lists: Unit[][]) {
    if (!this.lateDeletes.clients.size) return
    const lost = lists.flatMap(units =>
      runsIn(lettersIn(units).filter(({ id }) => this.isTheirs(id) && this.theyDeleted(id))),
    )
    if (!lost.length) return
    for (const units of lists) {
      const moved = lettersIn(units).filter(({ key }) => this.ownCopies.has(key) || this.theirCopies.has(key))
      const text = textOf(moved)
      for (const run of lost) {
        if (run[0].item.parent !== moved[0]?.item.parent && textOf(run) === text)
          for (const { key } of run) this.lostCopies.add(key)
      }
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
      const isLetter = (this.places.itemOf(copy) as Y.Item).content instanceof Y.ContentString
      if (isLetter) this.doomed.add(copy)
      else this.unwanted.add(copy)
    }
  }

  private findStrays(lists: Unit[][]) {
    const movedHere = new Map(
      [...this.ownCopies].filter(([source]) => this.places.isLiving(endOfWay(source, this.ownCopies))),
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
    if (isLate && (this.theirCopies.has(key) || this.lostCopies.has(key))) return false
    if (this.isOwn(id)) {
      if (isLate) return this.justDied(id) && isIn(this.lateWritten, id)
      return this.justDied(id) || (!item.deleted && this.places.isInDoomed(item))
    }
    const deletes = isLate ? this.lateDeletes : this.ownDeletes
    return this.isTheirs(id) && item.deleted && isInside(item, holder => isIn(deletes, holder.id))
  }

  /** Whether nothing is left in an unwanted block. */
  private isHollow({ key, item }: Pick<Unit, 'key' | 'item'>): boolean {
    if (!(item.content instanceof Y.ContentType)) return false
    const { type } = item.content
    if (type instanceof Y.XmlText) return type.length === 0
    return this.unwanted.has(key) && livingUnits(type as Y.XmlElement).every(unit => this.isHollow(unit))
  }
}
