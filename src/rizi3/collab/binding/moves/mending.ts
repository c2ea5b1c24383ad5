import * as Y from 'yjs'
import type { Crossing } from './crossing.ts'
import { type Doubles, findDoubles } from './doubles.ts'
import { Forwarding } from './forwarding.ts'
import { isRepair } from './moveLedger.ts'
import type { Mover } from './moveRecord.ts'
import { idOf, type Key, keyOf, livingUnits, type Unit } from './sharedUnits.ts'
import { findStrays } from './strays.ts'

/**
 * One repair of a crossing. Of what both sides moved one copy stays; letters that one side wrote into what the other moved
 * or deleted are brought to where that is now.
 */
export class Mending {
  private readonly doubles: Doubles
  private readonly strays: readonly Unit[]

  constructor(private readonly crossing: Crossing) {
    this.doubles = findDoubles(crossing)
    this.strays = findStrays(crossing, this.doubles)
  }

  get isNeeded(): boolean {
    return this.doubles.outdone.size + this.doubles.unwanted.size + this.strays.length > 0
  }

  /** Whoever is typing a word has all of it, and goes on behind it. */
  get mover(): Mover {
    return this.strays.some(({ id }) => this.crossing.isOwn(id)) ? 'repair by the author' : 'repair'
  }

  run(repair: Y.Transaction) {
    const { outdone, unwanted } = this.doubles
    const letters = [...unwanted].filter(key => !(this.contentOf(key) instanceof Y.ContentType))
    const doomed = new Set([...outdone.keys(), ...letters, ...this.strays.map(({ key }) => key)])
    const places = new Forwarding(repair, doomed, key => keyOf(this.crossing.ledger.latest(idOf(key))))
    for (const stray of this.strays) {
      const [, ...older] = this.crossing.ledger.versionsOf(stray.id)
      for (const { id } of older) doomed.add(keyOf(id))
      // Not where a repair had put it: two repairs could go on taking each other's place for ever.
      places.forward(
        stray,
        older.filter(({ move }) => !isRepair(move)).map(({ id }) => keyOf(id)),
      )
    }
    const remove = (key: Key) => places.remove(key, block => block.client === idOf(key).client)
    for (const key of doomed) remove(key)
    for (const key of unwanted) if (this.isHollow(key)) remove(key)
  }

  /** Whether nothing is left in an unwanted block. */
  private isHollow(key: Key): boolean {
    const content = this.contentOf(key)
    if (!(content instanceof Y.ContentType)) return false
    const { type } = content
    if (type instanceof Y.XmlText) return type.length === 0
    const isUnwanted = this.doubles.unwanted.has(key)
    return isUnwanted && livingUnits(type as Y.XmlElement).every(unit => this.isHollow(unit.key))
  }

  private contentOf(key: Key) {
    return Y.getItem(this.crossing.document.store, idOf(key)).content
  }
}
