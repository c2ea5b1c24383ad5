import * as Y from 'yjs'
import { getOrAdd } from '../../../../common/getOrAdd.ts'
import {
  isIn,
  isNewIn,
  type Key,
  keyOf,
  type List,
  listsTouchedBy,
  listsWith,
  signOf,
  structsIn,
  type Unit,
  unitsOf,
} from './sharedUnits.ts'

/** What was written anew for what was deleted: the only way to move something in a shared document. */
export type Copies = Map<Key, Key>

/** Where something has come to stand after all its moves. */
export function endOfWay(key: Key, copies: Copies): Key {
  const copy = copies.get(key)
  return copy ? endOfWay(copy, copies) : key
}

const FORWARDED = Symbol('forwarded')

/** What a change is known to have written anew, because whoever did it has said so here. */
export function forwardedIn(change: Y.Transaction): Copies {
  return getOrAdd(change.meta, FORWARDED, () => new Map())
}

const known = new WeakMap<Y.Transaction, Copies>()

/** What this client's own change moved. */
export function copiesMadeBy(change: Y.Transaction): Copies {
  if (!known.has(change) && !listsWith(change.doc, change.deleteSet).size) return new Map()
  return getOrAdd(known, change, () => {
    const forwarded = forwardedIn(change)
    const taken = new Set(forwarded.values())
    const found = findCopies(
      listsTouchedBy(change),
      ({ id, key }) => isIn(change.deleteSet, id) && !forwarded.has(key),
      ({ id, key, item }) => isNewIn(change, id) && !item.deleted && !taken.has(key),
    )
    return new Map([...forwarded, ...found])
  })
}

/** What undoing brought back: the only way is to write it anew. */
export function restoredBy(change: Y.Transaction): Copies {
  const copies: Copies = new Map()
  const step = change.origin instanceof Y.UndoManager && change.origin.currStackItem
  if (!step) return copies
  for (const struct of structsIn(change.doc, step.deletions)) {
    if (!(struct instanceof Y.Item) || !struct.redone || !isNewIn(change, struct.redone)) continue
    // Attributes and marks stand in no place. A text only holds letters, and these go their own ways.
    if (struct.parentSub !== null || !struct.countable) continue
    if (struct.content instanceof Y.ContentType && struct.content.type instanceof Y.XmlText) continue
    const { id, redone } = struct
    for (let offset = 0; offset < struct.length; offset++) {
      copies.set(
        keyOf(Y.createID(id.client, id.clock + offset)),
        keyOf(Y.createID(redone.client, redone.clock + offset)),
      )
    }
  }
  return copies
}

/** Pairs what was deleted with what was written anew: blocks by their id, text by its letters. */
function findCopies(
  lists: Iterable<List>,
  wasDeleted: (unit: Unit) => boolean,
  wasWritten: (unit: Unit) => boolean,
): Copies {
  const units = [...lists].map(unitsOf)
  const deleted = units.map(run => run.filter(wasDeleted))
  const written = units.map(run => run.filter(wasWritten))
  const copies: Copies = new Map()

  const blocks = new Map(written.flat().map(unit => [signOf(unit), unit.key]))
  for (const unit of deleted.flat()) {
    const sign = signOf(unit)
    const copy = sign && blocks.get(sign)
    if (copy) copies.set(unit.key, copy as Key)
  }

  pairTexts(
    deleted.map(lettersIn).filter(text => text.length),
    written.flatMap(run => runsIn(lettersIn(run))),
    copies,
  )
  return copies
}

/** Above this, as after replacing a word everywhere, only texts that moved as they were are found. */
const MOST_COMPARISONS = 10_000

function pairTexts(deleted: Unit[][], written: Unit[][], copies: Copies) {
  const taken = new Set<Key>()
  function pair(from: Unit[], to: Unit[]) {
    if (from.some(({ key }) => copies.has(key)) || to.some(({ key }) => taken.has(key))) return
    from.forEach((unit, index) => {
      copies.set(unit.key, to[index].key)
      taken.add(to[index].key)
    })
  }

  const byText = new Map<string, Unit[][]>()
  for (const to of written) byText.set(textOf(to), [...(byText.get(textOf(to)) ?? []), to])
  const changed = deleted.filter(from => {
    const same = byText.get(textOf(from))?.find(to => isElsewhere(from, to) && !taken.has(to[0].key))
    if (same) pair(from, same)
    return !same
  })
  if (changed.length * written.length > MOST_COMPARISONS) return
  for (const from of changed) {
    const others = written.filter(to => isElsewhere(from, to))
    const parts = others.flatMap(to => overlaps(from, to))
    const longest = parts.sort((one, other) => other.from.length - one.from.length).at(0)
    if (longest) pair(longest.from, longest.to)
    for (const run of runsIn(from)) {
      for (const to of others) if (textOf(to) === textOf(run)) pair(run, to)
    }
  }
}

/** What is replaced in its place has not moved. */
const isElsewhere = ([from]: Unit[], [to]: Unit[]) => from.item.parent !== to.item.parent

const lettersIn = (units: readonly Unit[]) => units.filter(unit => unit.letter !== undefined)

/** Takes letters apart into those that one person wrote one after the other. */
function runsIn(letters: Unit[]): Unit[][] {
  const runs: Unit[][] = []
  letters.forEach((unit, index) => {
    const before = letters[index - 1]?.id
    if (before?.client === unit.id.client && before.clock + 1 === unit.id.clock) runs.at(-1)!.push(unit)
    else runs.push([unit])
  })
  return runs
}

const textOf = (letters: Unit[]) => letters.map(unit => unit.letter).join('')

/** The whole of one text within the other. */
function overlaps(from: Unit[], to: Unit[]) {
  const [deleted, written] = [textOf(from), textOf(to)]
  const inside = written.indexOf(deleted)
  if (deleted && inside >= 0) return { from, to: to.slice(inside, inside + from.length) }
  const around = deleted.indexOf(written)
  return around >= 0 ? { from: from.slice(around, around + to.length), to } : []
}
