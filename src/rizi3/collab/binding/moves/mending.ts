import * as Y from 'yjs'
import type { Crossing } from './crossing.ts'
import { type Doubles, findDoubles } from './doubles.ts'
import { Forwarding } from './forwarding.ts'
import { linesAt } from './lines.ts'
import { type Ids, isIn, listsIn, livingUnits, type Unit } from './sharedUnits.ts'
import { findStrays } from './strays.ts'

/**
 * One repair of a crossing. What both sides moved stays where the others have put it; letters that one side wrote into what
 * the other moved or deleted are brought to where that is now.
 */
export class Mending {
  readonly crossing: Crossing
  readonly places: Forwarding
  readonly doubles: Doubles
  private readonly strays: readonly Unit[]

  constructor(crossing: Crossing, arrivedDeletes: Ids) {
    const { document, pending, theirCopies } = crossing
    this.crossing = crossing
    this.doubles = findDoubles(crossing, arrivedDeletes)
    const { doomed } = this.doubles
    this.places = new Forwarding(document, doomed, [
      theirCopies,
      ...pending.flatMap(({ copies, mends }) => (mends ? [copies, mends.theirCopies] : [copies])),
    ])
    const inDoomed = [...doomed].flatMap(key => [...listsIn(this.places.itemOf(key))])
    const lines = linesAt([...crossing.lists, ...inDoomed])
    this.strays = findStrays(crossing, lines, doomed, this.places)
    for (const { key } of this.strays) doomed.add(key)
  }

  get isNeeded(): boolean {
    return this.doubles.doomed.size > 0 || this.doubles.unwanted.size > 0
  }

  run() {
    const { places } = this
    const isOwn = (id: Y.ID) => isIn(this.crossing.own.written, id)
    for (const stray of this.strays) places.forward(stray, isOwn(stray.id))
    for (const key of this.doubles.doomed) places.remove(key, isOwn)
    for (const key of this.doubles.unwanted) {
      if (this.isHollow({ key, item: places.itemOf(key) as Y.Item })) places.remove(key, isOwn)
    }
  }

  /** Whether nothing is left in an unwanted block. */
  private isHollow({ key, item }: Pick<Unit, 'key' | 'item'>): boolean {
    if (!(item.content instanceof Y.ContentType)) return false
    const { type } = item.content
    if (type instanceof Y.XmlText) return type.length === 0
    const isUnwanted = this.doubles.unwanted.has(key)
    return isUnwanted && livingUnits(type as Y.XmlElement).every(unit => this.isHollow(unit))
  }
}
