import * as Y from 'yjs'
import { getOrAdd } from '../../../../common/getOrAdd.ts'
import { isWriteBackBlocked } from '../newerContent.ts'
import { Mending } from './mending.ts'
import { ledgerOf } from './moveLedger.ts'
import { recordMoves } from './recordMoves.ts'
import { type Ids, isIn, isNewIn, union } from './sharedUnits.ts'

const caredFor = new WeakMap<Y.Doc, CrossedMoves>()

/** The care for crossed moves in a document, over all its connections. It has to begin before anything is put into it. */
export function crossedMovesIn(document: Y.Doc): CrossedMoves {
  return getOrAdd(caredFor, document, () => new CrossedMoves(document))
}

/**
 * Mends what goes wrong when two people change a block at once and one of them moves it: drags it, splits it, joins it to
 * another, makes a heading of it. A shared document can only delete a thing and write it anew. So what the other one wrote
 * into the original would be lost with it, and what both moved would be there twice.
 *
 * Each of the two mends it as soon as they hear of the other, who may have left by then. A repair is a move like any other,
 * so what both of them bring along is there once in the end.
 */
export class CrossedMoves {
  /** The counts up to which the server has everybody's changes. */
  private atServer = new Map<number, number>()
  /** The names under which this person wrote, in this visit or in the one whose draft it began with. */
  private readonly authors = new Set<number>()
  private mayWrite = true
  private hasHeard = false
  /** The server may lack a move that was made here. */
  private isAhead = true
  /** What is deleted while a move is under way is still needed when others turn out to have written into it. */
  private kept: Ids[] = []
  private erased: Ids[] = []
  private incoming: Uint8Array | null = null

  constructor(private readonly document: Y.Doc) {
    let mayForget = false
    document.gcFilter = () => mayForget
    document.on('afterTransaction', change => {
      const { incoming } = this
      this.incoming = null
      mayForget = incoming !== null && !this.isAhead
      if (document.gc && !mayForget && change.deleteSet.clients.size) this.kept.push(change.deleteSet)
      if (incoming) this.mendAfter(change, incoming)
      else if (this.hasRecords(change)) this.isAhead = true
      else if (change.local && change.changed.size) this.noteOwn(change)
    })
  }

  /** To be told when the server asks for what it lacks, with the counts up to which it has everybody's changes. */
  compare(known: Map<number, number>, mayWrite = true) {
    const { store } = this.document
    this.atServer = known
    this.mayWrite = mayWrite
    this.isAhead = true
    for (const client of store.clients.keys())
      if (Y.getState(store, client) > (known.get(client) ?? 0)) this.authors.add(client)
  }

  /** To be told of each update from the server, just before it is applied. */
  receive(update: Uint8Array) {
    this.incoming = update
    if (this.isAhead || !this.kept.length) return
    Y.tryGc(union(this.kept), this.document.store, () => true)
    this.kept = []
  }

  private hasRecords(change: Y.Transaction): boolean {
    return change.changed.has(ledgerOf(this.document).records as never)
  }

  private noteOwn(change: Y.Transaction) {
    this.authors.add(this.document.clientID)
    if (change.deleteSet.clients.size) this.erased.push(change.deleteSet)
    // What the host merges in was moved by others.
    if (change.origin !== 'host.set') recordMoves(change)
  }

  private mendAfter(change: Y.Transaction, update: Uint8Array) {
    const { document, atServer, authors } = this
    const ledger = ledgerOf(document)
    // A draft doesn't say which of its words are this person's, and its page may have ended before it heard their fate.
    const isDraft = !this.hasHeard && change.beforeState.size > 0
    this.hasHeard = true
    // The server sends every change to everybody, its author included.
    for (const [client, clock] of Y.parseUpdateMeta(update).to)
      atServer.set(client, Math.max(clock, atServer.get(client) ?? 0))
    const isPending = ({ client, clock }: Y.ID) => clock >= (atServer.get(client) ?? 0)
    const hasArrived = (id: Y.ID) => isNewIn(change, id) && !isPending(id)
    const pending = this.isAhead ? ledger.find(isPending) : []
    this.isAhead = pending.length > 0
    // Who only watches has nothing to mend.
    if (!(authors.size || isDraft) || !this.mayWrite || isWriteBackBlocked(document)) return
    const arrived = this.hasRecords(change) ? ledger.find(hasArrived) : []
    if (!arrived.length && !pending.length) return
    const { ds } = Y.decodeUpdate(update)
    const erased = union(this.erased)
    this.erased = [erased]
    try {
      const mending = new Mending({
        document,
        ledger,
        change,
        arrived,
        pending,
        isOwn: ({ client }) => isDraft || authors.has(client),
        isPending,
        hasArrived,
        theyDeleted: id => isIn(ds, id),
        wasErased: id => isIn(erased, id),
        diedNow: id => isIn(change.deleteSet, id),
      })
      if (mending.isNeeded) document.transact(repair => mending.run(repair), mending)
    } catch (error) {
      // The memo is in order, if perhaps not as its writers meant it; the connection must go on.
      console.error('[CrossedMoves]', error)
    }
  }
}
