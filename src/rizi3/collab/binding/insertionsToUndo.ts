import * as Y from 'yjs'
import { childrenOf, deleteSetOf, idOf, itemsOf, textOf, typeOf } from './sharedItems.ts'

export type UndoStep = Y.UndoManager['undoStack'][number]
type DeleteSet = UndoStep['insertions']

/** The text blocks of the schema, which a Y.Doc doesn't know. */
export const LINE_TYPES: readonly string[] = ['paragraph', 'heading', 'codeBlock']

export interface OwnInsertions {
  insertions: DeleteSet
  /** Whether others have written in the rest. */
  isPartial: boolean
  /** The copies that the step had made of blocks, each with the deleted block that undo restores. */
  copies: ReadonlyMap<Y.Item, Y.Item>
  /** The elements in which others have written since. */
  written: readonly Y.Item[]
}

/**
 * What undoing a step may delete of its insertions: not the elements in which somebody else has written since. Null when
 * the whole step must stay, because undoing it would lose text or tear apart what it had moved.
 */
export function insertionsToUndo(
  transaction: Y.Transaction,
  step: UndoStep,
  movedOn: DeleteSet,
): OwnInsertions | null {
  const own = currentItems(transaction, step.insertions)
  const living = [...own].filter(item => !item.deleted)
  const elements = living.filter(typeOf)
  const written = elements.filter(holdsOthers)

  // y-tiptap moves text by deleting it and inserting a copy.
  const removed = removedText(transaction, step)
  const inserted = textOf([...own])
  const lost = new Set([...removed].filter(item => !canRestore(item, step)))
  // Others may have written in between, so that the copy holds only pieces of the line.
  if (living.length && [...lost].some(item => inserted.includes(textOf([item])))) return null
  // Where that copy was moved on, it would stand beside what the step restores.
  const isMovedOn = ({ id, lastId }: Y.Item) => Y.isDeleted(movedOn, id) || Y.isDeleted(movedOn, lastId)
  if ([...own].some(isMovedOn) && linesOf(removed).some(line => inserted.includes(line))) return null
  // Separating lines that this user has joined would tear the sentence that others have written on there.
  const gone = linesOf(new Set([...removed].filter(({ parent }) => (parent as Y.XmlElement)._item!.deleted)))
  if (living.some(isWrittenOn) && gone.some(line => inserted.includes(line))) return null
  const copies = copiesOfRestored()
  if (written.filter(isOutermost).every(isReplaced))
    return { insertions: deleteSetOf([...own]), isPartial: false, copies, written }

  // Without the empty cells of a row or column, the table would be uneven.
  const kept = new Set(written.some(isInTable) ? [...written, ...elements.filter(isInTable)] : written)
  const removedLines = kept.size ? linesOf(removed) : []
  const isKept = (item: Y.Item) => withParents(item).some(each => kept.has(each))
  if (elements.some(item => isKept(item) && holdsMovedText(item))) return null

  const isAttributeOfKept = ({ parent, parentSub }: Y.Item) =>
    parentSub !== null && kept.has((parent as Y.XmlElement)._item!)
  const insertions = deleteSetOf([...own].filter(item => !kept.has(item) && !isAttributeOfKept(item)))
  for (const item of copies.keys()) if (isKept(item)) copies.delete(item)
  return { insertions, isPartial: kept.size > 0, copies, written }

  /** Turning a block into something else, or moving it, replaces its element by one with the same id. */
  function copiesOfRestored(): Map<Y.Item, Y.Item> {
    const before = new Map<string, Y.Item>()
    Y.iterateDeletedStructs(transaction, step.deletions, item => {
      if (!(item instanceof Y.Item) || Y.isDeleted(step.insertions, item.id)) return
      const id = idOf(item)
      if (id && !item.redone && canRestore(item, step)) before.set(id, item)
    })
    return new Map(
      elements.flatMap(item => {
        const old = before.get(idOf(item) ?? '')
        const fits = old && (isLine(old) ? isLine(item) : typeOf(old)!.nodeName === typeOf(item)!.nodeName)
        return fits ? [[item, old]] : []
      }),
    )
  }

  /** Whether all that others have written in an element has a place in what the step restores. */
  function isReplaced(item: Y.Item): boolean {
    const type = typeOf(item)
    if (!type || !own.has(item) || type.nodeName === 'tableRow') return false
    if (copies.has(item) && (isLine(item) || !type.length)) return true
    return type.length > 0 && childrenOf(type).filter(holdsOthers).every(isReplaced)
  }

  function isOutermost(item: Y.Item): boolean {
    return !withParents(item)
      .slice(1)
      .some(each => written.includes(each))
  }

  /** Whether others have written the item or in it. Empty paragraphs don't count. */
  function holdsOthers(item: Y.Item): boolean {
    const type = typeOf(item)
    if (!type) return !own.has(item)
    if (type.length) return childrenOf(type).some(holdsOthers)
    const isBlock = type.nodeName !== undefined && type.nodeName !== 'paragraph'
    return isBlock && (!own.has(item) || [...type._map.values()].some(isOfOthers))
  }

  /** Whether others have written on behind the item, in a line that was there before the step. */
  function isWrittenOn({ content, parent, right }: Y.Item): boolean {
    if (!(content instanceof Y.ContentString) || own.has((parent as Y.XmlElement)._item!)) return false
    // What this user had written on there is undone by now.
    while (right?.deleted) right = right.right
    if (!right || !isOfOthers(right)) return false
    let { origin } = right
    while (origin && !Y.isDeleted(step.insertions, origin))
      origin = (Y.getItem(transaction.doc.store, origin) as Y.Item).origin
    return Boolean(origin)
  }

  function isOfOthers({ id }: Y.Item): boolean {
    return id.client !== transaction.doc.clientID
  }

  function holdsMovedText(item: Y.Item): boolean {
    const text = textOf(childrenOf(typeOf(item)!).filter(child => own.has(child)))
    return removedLines.some(line => text.startsWith(line))
  }
}

/** The items that hold this content now: undo and redo restore deleted content as new items. */
export function currentItems(transaction: Y.Transaction, content: DeleteSet): ReadonlySet<Y.Item> {
  const items = new Set<Y.Item>()
  const restored: Pick<Y.Item, 'id' | 'length'>[] = []
  Y.iterateDeletedStructs(transaction, content, item => {
    if (!(item instanceof Y.Item)) return
    if (item.redone) restored.push({ id: item.redone, length: item.length })
    else items.add(item)
  })
  if (!restored.length) return items
  return new Set([...items, ...currentItems(transaction, deleteSetOf(restored))])
}

/** The text that a step deleted, without what it had inserted itself. */
function removedText(transaction: Y.Transaction, { insertions, deletions }: UndoStep): ReadonlySet<Y.Item> {
  const text = new Set<Y.Item>()
  Y.iterateDeletedStructs(transaction, deletions, item => {
    if (
      item instanceof Y.Item &&
      item.content instanceof Y.ContentString &&
      !Y.isDeleted(insertions, item.id)
    )
      text.add(item)
  })
  return text
}

/** What these items say in each of their lines. */
function linesOf(items: ReadonlySet<Y.Item>): string[] {
  const lines = new Set([...items].map(({ parent }) => parent as Y.XmlElement))
  return [...lines].map(line => textOf(itemsOf(line).filter(item => items.has(item))))
}

/** Whether Yjs can put a deleted item back: its element still exists, or the step restores that, too. */
function canRestore({ parent }: Y.Item, step: UndoStep): boolean {
  const element = (parent as Y.XmlElement)._item
  // What the step itself inserted goes with it.
  if (element && Y.isDeleted(step.insertions, element.id)) return false
  if (!element?.deleted || element.redone) return true
  const isRestored = Y.isDeleted(step.deletions, element.id) && !Y.isDeleted(step.insertions, element.id)
  return isRestored && canRestore(element, step)
}

/** Whether an element's content fits into any other such line. */
export function isLine(item: Y.Item): boolean {
  return LINE_TYPES.includes(typeOf(item)?.nodeName ?? '')
}

function withParents(item: Y.Item): Y.Item[] {
  const parent = (item.parent as Y.XmlElement)._item
  return parent ? [item, ...withParents(parent)] : [item]
}

function isInTable(item: Y.Item): boolean {
  return withParents(item).some(each => typeOf(each)?.nodeName === 'table')
}
