import * as Y from 'yjs'
import { cutsLetter } from '../../../../common/cutsLetter.ts'

/** Ids of letters and blocks. The library keeps deletions in this form. */
export type Ids = ReturnType<typeof Y.createDeleteSet>
export const isIn: (ids: Ids, id: Y.ID) => boolean = Y.isDeleted
export const union: (all: Ids[]) => Ids = Y.mergeDeleteSets

export type List = Y.AbstractType<unknown>

/** Names a letter or a block of a shared document for good: its author and the author's count at that time. */
export type Key = string

/** A letter, or what stands between letters or blocks. Deleted ones keep their place. */
export interface Unit {
  key: Key
  id: Y.ID
  item: Y.Item
  /** An emoji takes two units and must never be cut: the first has all of it, the second nothing. */
  letter?: string
  marks: Record<string, unknown>
}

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
      // The marks of a deleted text went with it, and belong to what is brought out of it.
      if (!item.deleted || list._item?.deleted) marks = { ...marks, [content.key]: content.value }
      continue
    }
    for (let offset = 0; offset < item.length; offset++) {
      const unitId = Y.createID(id.client, id.clock + offset)
      const letter = content instanceof Y.ContentString ? letterAt(content.str, offset) : undefined
      units.push({ key: keyOf(unitId), id: unitId, item, letter, marks })
    }
  }
  return units
}

function letterAt(text: string, offset: number): string {
  if (cutsLetter(text, offset)) return ''
  return text.slice(offset, offset + (cutsLetter(text, offset + 1) ? 2 : 1))
}

export function livingUnits(list: Y.XmlText | Y.XmlFragment): Unit[] {
  return unitsOf(list as unknown as List).filter(({ item }) => !item.deleted)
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

export function listsWith(document: Y.Doc, deleted: Ids): Set<List> {
  const lists = new Set<List>()
  for (const struct of structsIn(document, deleted)) addListOf(struct, lists)
  return lists
}

export function* structsIn(document: Y.Doc, ids: Ids): Generator<Y.AbstractStruct> {
  for (const [client, ranges] of ids.clients) {
    for (const { clock, len } of ranges) {
      for (let at = clock; at < clock + len; ) {
        const struct: Y.AbstractStruct = Y.getItem(document.store, Y.createID(client, at))
        yield struct
        at = struct.id.clock + struct.length
      }
    }
  }
}

function addListOf(struct: Y.AbstractStruct, lists: Set<List>) {
  if (!(struct instanceof Y.Item) || struct.parentSub !== null || !struct.parent) return
  // Making a whole memo bold moves nothing.
  if (!(struct.content instanceof Y.ContentFormat)) lists.add(struct.parent as List)
}

/** The lists in a living block, on all levels. */
export function* listsIn(struct: Y.AbstractStruct): Generator<List> {
  if (!(struct instanceof Y.Item) || struct.deleted || !(struct.content instanceof Y.ContentType)) return
  const list = struct.content.type as unknown as List
  yield list
  for (let item = list._start; item; item = item.right) yield* listsIn(item)
}

/** Where something stands now. What was deleted and brought back with undo has another id. */
export function whereRestored(document: Y.Doc, id: Y.ID): Y.ID {
  const struct: Y.AbstractStruct = Y.getItem(document.store, id)
  if (!(struct instanceof Y.Item) || !struct.redone) return id
  const { client, clock } = struct.redone
  return whereRestored(document, Y.createID(client, clock + id.clock - struct.id.clock))
}

/** Readable also when the block is deleted, until its document forgets it. */
export function blockIdOf({ item: { content } }: Pick<Unit, 'item'>): unknown {
  if (!(content instanceof Y.ContentType)) return undefined
  const attribute = content.type._map.get('id')?.content
  return attribute instanceof Y.ContentAny ? attribute.arr.at(-1) : undefined
}

/** What a block is known by when it is written anew. A date or a line break has no id, but what it shows. */
export function signOf(unit: Pick<Unit, 'item'>): unknown {
  const id = blockIdOf(unit)
  const { content } = unit.item
  if (id || !(content instanceof Y.ContentType) || content.type instanceof Y.XmlText) return id
  if (content.type._start) return undefined
  const attributes = [...content.type._map].map(([name, { content }]) => [name, content.getContent().at(-1)])
  return JSON.stringify([(content.type as Y.XmlElement).nodeName, ...attributes.sort()])
}

/** The text and the blocks around it, from the inside out. */
export function holdersOf(item: Y.Item): Y.Item[] {
  const holder = (item.parent as List)._item
  return holder ? [holder, ...holdersOf(holder)] : []
}
