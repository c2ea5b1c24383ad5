import * as Y from 'yjs'
import { isWriteBackBlocked } from '../newerContent.ts'
import { type Copies, copiesMadeBy, restoredBy } from './copies.ts'
import { describeCrossing, type PendingChange } from './crossing.ts'
import { Mending } from './mending.ts'
import { type Ids, idOf, isIn, isInside, structsIn, union, writtenIn } from './sharedUnits.ts'

const caredFor = new WeakMap<Y.Doc, CrossedMoves>()

/** The care for crossed moves in a document, over all its connections. */
export function crossedMovesIn(document: Y.Doc): CrossedMoves {
  const moves = caredFor.get(document) ?? new CrossedMoves(document)
  caredFor.set(document, moves)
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
export class CrossedMoves {
  private pending: PendingChange[] = []
  /** The last change in each message that the server has not acknowledged. */
  private sent: (PendingChange | undefined)[] = []
  /** What was deleted here before the pending changes, but may be restored in them. */
  private arrivedDeletes = union([])
  private incoming: Uint8Array | null = null
  private readonly document: Y.Doc

  constructor(document: Y.Doc) {
    this.document = document
    // What was deleted here is still needed when others turn out to have moved it.
    document.gcFilter = () => !this.pending.length
    document.on('afterTransaction', change => {
      const { incoming } = this
      this.incoming = null
      if (incoming) return this.mendAfter(change, incoming)
      const own = this.describe(change)
      if (own.written.clients.size || own.deleted.clients.size) this.pending.push(own)
    })
  }

  /** To be told of each new connection. */
  connect() {
    const last = this.pending.lastIndexOf(this.sent.at(-1)!)
    for (const change of this.pending.slice(0, last + 1)) change.wasSent = true
    this.sent = []
  }

  /** To be told when the server asks for what it lacks, with the counts up to which it has everybody's changes. */
  compare(known: Map<number, number>) {
    let hasArrived = true
    for (const change of this.pending) {
      const written = [...change.written.clients]
      hasArrived &&= written.length
        ? written.every(([client, [{ clock }]]) => clock < (known.get(client) ?? 0))
        : change.wasSent
      change.isLate ||= hasArrived || (change.mends?.pending[0].isLate ?? false)
    }
    this.send()
  }

  /** To be told when everything up to now is on its way. */
  send() {
    this.sent.push(this.pending.at(-1))
  }

  /** To be told of each acknowledgement. */
  acknowledge() {
    const last = this.sent.shift()
    if (!last) return
    const arrived = this.pending.splice(0, this.pending.indexOf(last) + 1).map(({ deleted }) => deleted)
    this.arrivedDeletes = this.pending.length ? union([this.arrivedDeletes, ...arrived]) : union([])
  }

  /** To be told of each update from the server, just before it is applied. */
  receive(update: Uint8Array) {
    this.incoming = update
  }

  private describe(change: Y.Transaction): PendingChange {
    const mending = change.origin instanceof Mending ? change.origin : null
    return {
      written: writtenIn(change),
      deleted: change.deleteSet,
      copies: mending?.places.forwarded ?? this.copiesIn(change),
      mends: mending?.crossing,
      twins: mending?.doubles.twins,
      wasSent: false,
      isLate: false,
    }
  }

  private copiesIn(change: Y.Transaction): Copies {
    const copies = copiesMadeBy(change)
    const restored = restoredBy(change)
    if (!restored.size) return copies
    // Others know of older deletions, and can have moved nothing of what was gone.
    const deleted = union(this.pending.map(each => each.deleted))
    return new Map([...copies, ...[...restored].filter(([source]) => isIn(deleted, idOf(source)))])
  }

  private mendAfter(change: Y.Transaction, update: Uint8Array) {
    const couldCross =
      change.deleteSet.clients.size > 0 || this.pending.some(({ deleted }) => deleted.clients.size > 0)
    if (!this.pending.length || !couldCross || isWriteBackBlocked(this.document)) return
    const { structs, ds } = Y.decodeUpdate(update)
    if (this.isEcho(structs, ds)) return
    try {
      const mending = new Mending(describeCrossing(change, ds, [...this.pending]), this.arrivedDeletes)
      if (mending.isNeeded) this.document.transact(() => mending.run(), mending)
    } catch (error) {
      // The memo is in order, if perhaps not as its writers meant it; the connection must go on.
      console.error('[CrossedMoves]', error)
    }
  }

  /** The server sends every change to everybody, its author included. */
  private isEcho(structs: readonly Y.AbstractStruct[], deletes: Ids): boolean {
    if (structs.length) {
      const written = union(this.pending.map(change => change.written))
      return structs.some(({ id }) => isIn(written, id))
    }
    const { written, deleted } = this.pending[0]
    if (written.clients.size) return false
    const isTold = [...structsIn(this.document, deleted)].every(({ id }) => isIn(deletes, id))
    // What others had written into a deleted place went with it.
    const isMine = (item: Y.Item) => isIn(deleted, item.id)
    return (
      isTold &&
      [...structsIn(this.document, deletes)].every(
        struct => !(struct instanceof Y.Item) || isMine(struct) || isInside(struct, isMine),
      )
    )
  }
}
