import type { Mark, Node, Schema } from '@tiptap/pm/model'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { LEAF, type Letter } from './findLetters.ts'
import { markName } from './markName.ts'
import { attributesOf, elementOf, idOf, itemsOf } from './sharedItems.ts'

/** How to read a deleted block, of which there may be a copy. */
export interface Reading {
  /** Whether something stood in it. */
  isThere(item: Y.Item): boolean
  /** Whether the copy was made without it. */
  isLate(id: Y.ID, item: Y.Item): boolean
  /** Whether that is sure. What may be in the copy is looked for there. */
  isMissing(id: Y.ID): boolean
  /** Whether whoever deleted the block can't have seen it. */
  isUnseen(id: Y.ID): boolean
  /** Whether this user had deleted it: the copy may have been made before. */
  wasDeleted(item: Y.Item): boolean
}

export interface DeletedBlock {
  id: string
  type: string
  /** The late ones. */
  attributes: Record<string, unknown>
  letters: readonly Letter[]
  /** The block, if it is late itself. */
  node: Node | null
  /** Whether whoever deleted it can't have seen it. */
  isUnseen: boolean
  /** Where it stood: behind the first of these blocks that is still there, or first in the one around it, or in the memo. */
  places: readonly ({ id: string; isAround: boolean } | 'memo')[]
  /** The user's selection in its text. */
  selection: { anchor: number; head: number } | null
}

/**
 * Reads what is late or selected in those blocks for which `readingOf` tells how, in the order of the memo. Yjs frees deleted
 * content soon.
 */
export function readBlocks(
  { doc: yDoc, mapping, prosemirrorView }: ProsemirrorBinding,
  items: readonly Y.Item[],
  readingOf: (block: Y.XmlElement) => Reading | undefined,
): DeletedBlock[] {
  const { schema, selection } = prosemirrorView!.state
  const { $anchor, $head } = selection
  const anchor = $anchor.sameParent($head) ? $anchor.parentOffset : $head.parentOffset
  const blocks: DeletedBlock[] = []
  /** Meeting cards merge the notes that were written on this page with those in the copy (`recording/card/textSync.ts`). */
  const isMerged = (name: string, { id }: Y.Item) =>
    name.startsWith('notesContent') && id.client === yDoc.clientID
  const visit = (item: Y.Item) => {
    const element = elementOf(item)
    if (!element) return
    const reading = readingOf(element)
    const id = reading && idOf(item)
    if (id) {
      const isLate = reading.isLate(item.id, item)
      const isSelected = mapping.get(element) === $head.parent
      const attributes = [...element._map].filter(
        ([name, item]) => name !== 'id' && !isMerged(name, item) && reading.isLate(item.id, item),
      )
      const letters = schema.nodes[element.nodeName]?.inlineContent
        ? readLetters(element, reading, schema)
        : []
      const isChanged = letters.some(letter => letter.isLate || letter.isDeleted)
      if (isLate || isSelected || attributes.length || isChanged)
        blocks.push({
          id,
          type: element.nodeName,
          attributes: attributesOf(new Map(attributes)),
          letters,
          node: isLate ? readNode(element, reading, schema) : null,
          isUnseen: reading.isUnseen(item.id),
          places: placesOf(item, reading, schema),
          selection: isSelected ? { anchor, head: $head.parentOffset } : null,
        })
    }
    itemsOf(element).forEach(visit)
  }
  items.forEach(visit)
  return blocks
}

function readNode(element: Y.XmlElement, reading: Reading, schema: Schema): Node | null {
  const type = schema.nodes[element.nodeName]
  const content = type?.inlineContent
    ? readLetters(element, reading, schema).map(({ isDeleted, node }) => (isDeleted ? null : node))
    : itemsOf(element).map(item => {
        const child = reading.isThere(item) ? elementOf(item) : null
        return child && readNode(child, reading, schema)
      })
  return (
    type?.createAndFill(
      attributesOf(element._map),
      content.filter(node => node !== null),
    ) ?? null
  )
}

/** The letters and inline nodes of a line. The undo manager keeps those that this user had deleted. */
function readLetters(line: Y.XmlElement, reading: Reading, schema: Schema): Letter[] {
  const letters: Letter[] = []
  const marks = new Map<string, Mark>()
  const read = (item: Y.Item) => {
    const { content, id } = item
    const isThere = reading.isThere(item)
    const add = (sign: string, node: Node | null | undefined, clock = id.clock) => {
      const letter = Y.createID(id.client, clock)
      const isLate = isThere && reading.isLate(letter, item)
      if (node)
        letters.push({
          sign,
          node,
          isDeleted: !isThere,
          isLate,
          isMissing: isLate && reading.isMissing(letter),
          isUnseen: isLate && reading.isUnseen(letter),
          clock,
        })
    }
    const element = elementOf(item)
    if (element) {
      if (isThere) add(LEAF, schema.nodes[element.nodeName]?.createAndFill(attributesOf(element._map)))
    } else if (content instanceof Y.ContentType) {
      marks.clear()
      itemsOf(content.type as Y.XmlElement).forEach(read)
    } else if (content instanceof Y.ContentFormat && isThere) {
      const mark = content.value && schema.marks[markName(content.key)]?.create(content.value as object)
      if (mark) marks.set(content.key, mark)
      else marks.delete(content.key)
    } else if (content instanceof Y.ContentString && (isThere || reading.wasDeleted(item))) {
      for (let at = 0; at < content.str.length; at++)
        add(content.str[at], schema.text(content.str[at], [...marks.values()]), id.clock + at)
    }
  }
  itemsOf(line).forEach(read)
  return letters
}

function placesOf(block: Y.Item, { isThere }: Reading, schema: Schema): DeletedBlock['places'] {
  const places: ({ id: string; isAround: boolean } | 'memo')[] = []
  for (let item: Y.Item | null = block; item; item = (item.parent as Y.XmlElement)._item) {
    const parent = item.parent as Y.XmlElement
    const isInTable = /^(table|row)$/.test(schema.nodes[parent.nodeName]?.spec.tableRole)
    // What stood in a cell goes with its row or column.
    if (isInTable && item !== block) return places
    for (let before = item.left; before; before = before.left) {
      const id = !before.deleted || isThere(before) ? lastIdIn(before) : undefined
      if (id) places.push({ id, isAround: false })
      if (id && !before.deleted) break
    }
    const around = idOf(parent._item)
    if (around) places.push({ id: around, isAround: true })
    if (isInTable) return places
  }
  return [...places, 'memo']
}

/** What has no id yet is known by what stands last in it. */
function lastIdIn(item: Y.Item): string | undefined {
  const element = elementOf(item)
  const last = element?.length ? element.get(element.length - 1)._item : null
  return idOf(item) ?? (last ? lastIdIn(last) : undefined)
}
