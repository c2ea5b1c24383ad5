import * as Y from 'yjs'

export type DeleteSet = ReturnType<typeof Y.createDeleteSet>
export type List = Y.AbstractType<unknown>

/** Names a letter or a block of a shared document for good: its author and the author's count at that time. */
export type Key = string

/** A letter, or what stands between letters or blocks. Deleted ones keep their place. */
export interface Unit {
  key: Key
  id: Y.ID
  item: Y.Item
  letter?: string
  marks: Record<string, unknown>
}

/** What was written anew for what was deleted: the only way to move something in a shared document. */
export type Copies = Map<Key, Key>

export const keyOf = ({ client, clock }: Y.ID): Key => `${client}.${clock}`

export function idOf(key: Key): Y.ID {
  const [client, clock] = key.split('.')
  return Y.createID(Number(client), Number(clock))
}

/** All that ever stood in a list, in order. */
export function unitsOf(list: List): Unit[] {
  const units: Unit[] = []
  let marks: Record<string, unknown> = {}
  for (let item = list._start; item; item = item.right) {
    const { content, id } = item
    if (content instanceof Y.ContentFormat) {
      if (!item.deleted) marks = { ...marks, [content.key]: content.value }
      continue
    }
    for (let offset = 0; offset < item.length; offset++) {
      const unitId = Y.createID(id.client, id.clock + offset)
      const letter = content instanceof Y.ContentString ? content.str[offset] : undefined
      units.push({ key: keyOf(unitId), id: unitId, item, letter, marks })
    }
  }
  return units
}

export const isNewIn = (change: Y.Transaction, { client, clock }: Y.ID): boolean =>
  clock >= (change.beforeState.get(client) ?? 0)

/** The lists in which a change wrote or deleted something. */
export function listsTouchedBy(change: Y.Transaction): Set<List> {
  const lists = listsWith(change.doc, change.deleteSet)
  for (const [client, clock] of change.afterState) {
    const before = change.beforeState.get(client) ?? 0
    if (before === clock) continue
    const structs = change.doc.store.clients.get(client)!
    for (let index = Y.findIndexSS(structs, before); index < structs.length; index++) {
      addListOf(structs[index], lists)
    }
  }
  return lists
}

export function listsWith(document: Y.Doc, deleted: DeleteSet): Set<List> {
  const lists = new Set<List>()
  for (const [client, ranges] of deleted.clients) {
    for (const { clock, len } of ranges) {
      for (let at = clock; at < clock + len; ) {
        const struct: Y.AbstractStruct = Y.getItem(document.store, Y.createID(client, at))
        addListOf(struct, lists)
        at = struct.id.clock + struct.length
      }
    }
  }
  return lists
}

function addListOf(struct: Y.AbstractStruct, lists: Set<List>) {
  if (struct instanceof Y.Item && struct.parentSub === null && struct.parent) lists.add(struct.parent as List)
}

/** What this client's own change moved. */
export function copiesMadeBy(change: Y.Transaction): Copies {
  if (!change.deleteSet.clients.size) return new Map()
  const lists = listsTouchedBy(change)
  return findCopies(
    lists,
    ({ id }) => Y.isDeleted(change.deleteSet, id),
    ({ id, item }) => isNewIn(change, id) && !item.deleted,
  )
}

/** Pairs what was deleted with what was written anew: blocks by their id, text by its letters. */
export function findCopies(
  lists: Iterable<List>,
  wasDeleted: (unit: Unit) => boolean,
  wasWritten: (unit: Unit) => boolean,
): Copies {
  const units = [...lists].map(unitsOf)
  const deleted = units.map(run => run.filter(wasDeleted))
  const written = units.map(run => run.filter(wasWritten))
  const copies: Copies = new Map()

  const blocks = new Map(written.flat().map(unit => [blockIdOf(unit), unit.key]))
  for (const unit of deleted.flat()) {
    const id = blockIdOf(unit)
    const copy = id && blocks.get(id)
    if (copy) copies.set(unit.key, copy as Key)
  }

  const texts = written.map(lettersIn).filter(run => run.length)
  const taken = new Set<Key>()
  for (const from of deleted.map(lettersIn)) {
    for (const to of texts) {
      const pair = overlap(from, to)
      if (!pair || taken.has(pair.to[0].key)) continue
      pair.from.forEach((unit, index) => {
        copies.set(unit.key, pair.to[index].key)
        taken.add(pair.to[index].key)
      })
      if (pair.from.length === from.length) break
    }
  }
  return copies
}

const lettersIn = (run: Unit[]) => run.filter(unit => unit.letter !== undefined)

/** The whole of one text within the other. */
function overlap(from: Unit[], to: Unit[]) {
  if (!from.length) return null
  const [deleted, written] = [from, to].map(run => run.map(unit => unit.letter).join(''))
  const inside = written.indexOf(deleted)
  if (inside >= 0) return { from, to: to.slice(inside, inside + from.length) }
  const around = deleted.indexOf(written)
  return around >= 0 ? { from: from.slice(around, around + to.length), to } : null
}

/** Readable also when the block is deleted, until its document forgets it. */
export function blockIdOf({ item: { content } }: Pick<Unit, 'item'>): unknown {
  if (!(content instanceof Y.ContentType)) return undefined
  const attribute = content.type._map.get('id')?.content
  return attribute instanceof Y.ContentAny ? attribute.arr.at(-1) : undefined
}
