import * as Y from 'yjs'
import { getOrAdd } from '../../../../common/getOrAdd.ts'
import { isMoveRecord, MOVERS, type MoveRecord, type Run } from './moveRecord.ts'
import { holdersOf, type Key, keyOf } from './sharedUnits.ts'

/** One change that moved or removed something. */
export interface Move {
  /** Its record's own place in the shared document, written right after the change. */
  id: Y.ID
  /** Larger than that of every move that it knew. */
  order: number
  mover: number
  runs: readonly Run[]
  removed: readonly Y.ID[]
  hasSeen(id: Y.ID): boolean
}

/** A letter or block in one of the places in which it was written. */
export interface Version {
  id: Y.ID
  /** How often it was moved to get there. */
  generation: number
  /** None where it was first written. */
  move?: Move
}

/** Runs are looked up by stretches of so many counts. */
const STRETCH = 64

const ledgers = new WeakMap<Y.Doc, MoveLedger>()

export function ledgerOf(document: Y.Doc): MoveLedger {
  return getOrAdd(ledgers, document, () => new MoveLedger(document))
}

/**
 * The moves of a shared document, which it keeps beside its content. They tell which letters and blocks are the same one,
 * and everybody finds the same version of each to be the one that counts. They are only read when something asks.
 */
export class MoveLedger {
  private readonly moves = new Map<Key, Move | null>()
  private readonly bySource = new Map<string, [Run, Move][]>()
  private readonly byCopy = new Map<string, [Run, Move][]>()
  private readonly byRemoved = new Map<Key, Move[]>()
  readonly records: Y.Array<unknown>

  constructor(private readonly document: Y.Doc) {
    this.records = document.getArray('moves')
  }

  add(record: MoveRecord) {
    this.records.push([record])
  }

  find(isMeant: (id: Y.ID) => boolean): Move[] {
    return [...this.unitsOfRecords()]
      .filter(({ id }) => isMeant(id))
      .flatMap(({ id }) => this.moveAt(id) ?? [])
  }

  /** All versions of a letter or block, the one that counts first. A copy always comes before what it was made of. */
  versionsOf(id: Y.ID): Version[] {
    this.catchUp()
    const versions: Version[] = [{ id: this.originalOf(id), generation: 0 }]
    for (const { id, generation, move: earlier } of versions) {
      for (const [[, clock, copyClient, copyClock], move] of runsAt(this.bySource, id, 1)) {
        const copy = Y.createID(copyClient, copyClock + id.clock - clock)
        if (move.order > (earlier?.order ?? -1)) versions.push({ id: copy, generation: generation + 1, move })
      }
    }
    return versions.sort(
      (one, other) =>
        other.generation - one.generation ||
        other.move!.mover - one.move!.mover ||
        other.id.client - one.id.client ||
        other.id.clock - one.id.clock,
    )
  }

  latest = (id: Y.ID): Y.ID => this.versionsOf(id)[0].id

  isLatest = (id: Y.ID): boolean => Y.compareIDs(this.latest(id), id)

  /** The moves that deleted a place in which it stands. */
  removersOf(item: Y.Item): Move[] {
    this.catchUp()
    return holdersOf(item).flatMap(({ id }) => this.byRemoved.get(keyOf(id)) ?? [])
  }

  private originalOf(copy: Y.ID): Y.ID {
    let id = copy
    for (let before = Infinity; ; ) {
      const found = runsAt(this.byCopy, id, 3).find(([, move]) => move.order < before)
      if (!found) return id
      const [[client, clock, , copyClock], move] = found
      id = Y.createID(client, clock + id.clock - copyClock)
      before = move.order
    }
  }

  private moveAt(id: Y.ID) {
    this.catchUp()
    return this.moves.get(keyOf(id))
  }

  private *unitsOfRecords() {
    for (let item = this.records._start; item; item = item.right) {
      if (item.deleted) continue
      const { client, clock } = item.id
      for (const [offset, value] of item.content.getContent().entries())
        yield { id: Y.createID(client, clock + offset), value }
    }
  }

  private catchUp() {
    if (this.moves.size >= this.records.length) return
    for (const { id, value } of this.unitsOfRecords()) {
      const key = keyOf(id)
      if (!this.moves.has(key)) this.moves.set(key, isMoveRecord(value) ? this.read(id, value) : null)
    }
  }

  private read(id: Y.ID, [mover, allRuns, removed, unseenFrom]: MoveRecord): Move {
    const exists = (client: number, clock: number, length: number) =>
      clock >= 0 && clock + length <= Y.getState(this.document.store, client)
    const runs = allRuns.filter(([client, clock, copyClient, copyClock, length]) => {
      // Nobody makes copies in another's name, or of what comes later.
      const isOwn = copyClient === id.client && (client !== copyClient || clock < copyClock)
      return isOwn && exists(client, clock, length) && exists(copyClient, copyClock, length)
    })
    const seen = new Map(unseenFrom)
    const move: Move = {
      id,
      order: this.moves.size,
      mover,
      runs,
      removed: removed.filter(each => exists(...each, 1)).map(each => Y.createID(...each)),
      hasSeen: ({ client, clock }) => clock < (seen.get(client) ?? 0),
    }
    for (const run of runs) {
      for (const stretch of stretchesOf(run[0], run[1], run[4]))
        getOrAdd(this.bySource, stretch, () => []).push([run, move])
      for (const stretch of stretchesOf(run[2], run[3], run[4]))
        getOrAdd(this.byCopy, stretch, () => []).push([run, move])
    }
    for (const place of move.removed) getOrAdd(this.byRemoved, keyOf(place), () => []).push(move)
    return move
  }
}

export const isRepair = (move?: Move) => move !== undefined && move.mover < MOVERS.indexOf('person')
export const isUndo = (move?: Move) => move?.mover === MOVERS.indexOf('undo')

/** Each letter or block that it wrote anew. */
export function* sourcesOf({ runs }: Move): Generator<Y.ID> {
  for (const [client, clock, , , length] of runs)
    for (let offset = 0; offset < length; offset++) yield Y.createID(client, clock + offset)
}

function* stretchesOf(client: number, clock: number, length: number) {
  for (let at = Math.floor(clock / STRETCH); at * STRETCH < clock + length; at++) yield `${client}.${at}`
}

function runsAt(index: Map<string, [Run, Move][]>, { client, clock }: Y.ID, start: 1 | 3) {
  const near = index.get(`${client}.${Math.floor(clock / STRETCH)}`) ?? []
  return near.filter(([run]) => run[start] <= clock && clock < run[start] + run[4])
}
