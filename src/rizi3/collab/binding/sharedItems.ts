import type { Attrs } from '@tiptap/pm/model'
import * as Y from 'yjs'
import { idAttributeOf } from '../../editing/blockTypes.ts'

/** These read what a Y.Doc holds item by item: deleted items, too, as long as Yjs keeps their content. */

/** The item's element, or its Y.XmlText, which has no `nodeName`. */
export function typeOf({ content }: Y.Item): Y.XmlElement | undefined {
  return content instanceof Y.ContentType ? (content.type as Y.XmlElement) : undefined
}

export function elementOf({ content }: Y.Item): Y.XmlElement | null {
  return content instanceof Y.ContentType && content.type instanceof Y.XmlElement ? content.type : null
}

/** The id of a block, or the last one of a deleted block. */
export function idOf(item: Y.Item | Y.GC | null): string | undefined {
  const element = item instanceof Y.Item ? elementOf(item) : null
  const name = element && idAttributeOf(element.nodeName)
  const id = name && element._map.get(name)
  // Undo may have taken the id from the block.
  return id && (item!.deleted || !id.deleted) ? id.content.getContent()[0] : undefined
}

export function attributesOf(map: Y.XmlElement['_map']): Attrs {
  return Object.fromEntries([...map].map(([name, { content }]) => [name, content.getContent()[0]]))
}

export function itemsOf(type: Y.XmlElement): Y.Item[] {
  const items: Y.Item[] = []
  for (let item = type._start; item; item = item.right) items.push(item)
  return items
}

export function childrenOf(type: Y.XmlElement): Y.Item[] {
  return itemsOf(type).filter(item => !item.deleted && item.countable)
}

/** The elements in another, deleted ones included. */
export function elementsIn(parent: Y.XmlElement): Y.XmlElement[] {
  return itemsOf(parent).flatMap(item => elementOf(item) ?? [])
}

export function textOf(items: readonly Y.Item[]): string {
  return items.map(({ content }) => (content instanceof Y.ContentString ? content.str : '')).join('')
}

/** Collects the ids of the blocks that are there now. The editor may still show others, which have just moved. */
export function addIds(parent: Y.XmlFragment, ids: Set<unknown>) {
  for (const child of parent.toArray()) {
    if (!(child instanceof Y.XmlElement)) continue
    const id = idOf(child._item)
    if (id) ids.add(id)
    addIds(child, ids)
  }
}

/** The living elements with an id that a transaction brought. */
export function addedBlocks({ doc, beforeState, afterState }: Y.Transaction): Y.Item[] {
  const blocks: Y.Item[] = []
  for (const [client, end] of afterState) {
    const from = beforeState.get(client) ?? 0
    if (end <= from) continue
    const structs = doc.store.clients.get(client)!
    for (let at = Y.findIndexSS(structs, from); at < structs.length; at++) {
      const item = structs[at]
      if (item instanceof Y.Item && !item.deleted && idOf(item)) blocks.push(item)
    }
  }
  return blocks
}

export function deleteSetOf(items: readonly Pick<Y.Item, 'id' | 'length'>[]): Y.Transaction['deleteSet'] {
  const sets = items.map(({ id, length }) => {
    const set = Y.createDeleteSet()
    set.clients.set(id.client, [{ clock: id.clock, len: length }])
    return set
  })
  return Y.mergeDeleteSets(sets)
}
