import * as Y from 'yjs'
import { currentItems, isLine, type UndoStep } from './insertionsToUndo.ts'
import { idOf, itemsOf, textOf, typeOf } from './sharedItems.ts'

/** So many letters tell a copy of a line from what was late in it. */
const BEGINNING = 8

/**
 * What a colleague was writing in a line when it was deleted stands in a line of its own, with the same id. Returns these new
 * lines, each with the deleted one that an undo step brings back.
 */
export function lateLines(
  transaction: Y.Transaction,
  { insertions, deletions }: UndoStep,
): ReadonlyMap<Y.Item, Y.Item> {
  const own = currentItems(transaction, insertions)
  const deleted = new Map<unknown, Y.Item>()
  Y.iterateDeletedStructs(transaction, deletions, item => {
    if (item instanceof Y.Item && isLine(item)) deleted.set(idOf(item), item)
  })
  deleted.delete(undefined)
  const late = new Map<Y.Item, Y.Item>()
  const visit = (parent: Y.XmlFragment) => {
    for (const child of parent.toArray()) {
      if (!(child instanceof Y.XmlElement)) continue
      const item = child._item!
      const line = deleted.get(idOf(item))
      // A copy of the line begins as it did.
      const isCopy = line && lettersIn(item).includes(lettersIn(line, deletions).slice(0, BEGINNING))
      if (line && isLine(item) && !isCopy && !own.has(item)) late.set(item, line)
      visit(child)
    }
  }
  if (deleted.size) visit(transaction.doc.getXmlFragment('default'))
  return late
}

/** Moves what was late to the end of the line that came back. The page on which it was written brings the caret, and what follows. */
export function joinLateLine(restored: Y.XmlElement, late: Y.XmlElement) {
  const [text, letters] = [restored.get(restored.length - 1), late.get(0)]
  const isText = text instanceof Y.XmlText && letters instanceof Y.XmlText
  if (isText) {
    // Letters of the last moment may have been seen or not, and stand in both.
    const [before, after] = [restored, late].map(line => lettersIn(line._item!))
    let same = Math.min(before.length, letters.length)
    while (!before.endsWith(after.slice(0, same))) same--
    letters.delete(0, same)
    text.applyDelta([{ retain: text.length }, ...letters.toDelta()])
  }
  const rest = late.toArray().slice(isText ? 1 : 0) as Y.XmlElement[]
  restored.insert(
    restored.length,
    rest.map(child => child.clone()),
  )
  const parent = late.parent as Y.XmlElement
  parent.delete(parent.toArray().indexOf(late), 1)
}

/** The letters that are in a line, or those that a step deleted there. */
function lettersIn(line: Y.Item, deletions?: UndoStep['deletions']): string {
  const isWanted = ({ id, deleted }: Y.Item) => (deletions ? Y.isDeleted(deletions, id) : !deleted)
  return itemsOf(typeOf(line)!)
    .flatMap(text => (typeOf(text) ? textOf(itemsOf(typeOf(text)!).filter(isWanted)) : []))
    .join('')
}
