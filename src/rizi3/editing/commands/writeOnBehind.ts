import type { Node } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { placeGapCursorIfValid } from '../keyboard/gapCursor.ts'

/**
 * Puts the caret where the next word belongs after something has been inserted: right behind text, and below a card, table
 * or columns on its own, within the same cell, item or column. ProseMirror would go on before the words of the next line,
 * cell or column, or select the next card.
 */
export function writeOnBehind(transaction: Transaction, end = endOfInsertion(transaction)): Transaction {
  const { doc } = transaction
  let place = end
  let last = doc.resolve(place).nodeBefore
  // Into a list or quote, but not into the last cell.
  while (last && isOpen(last)) {
    place--
    last = last.lastChild
  }
  const $place = doc.resolve(place)
  if ($place.parent.inlineContent) return transaction.setSelection(Selection.near($place))
  // Behind a table, keyboards of phones would write into its last cell.
  if ((!last || last.isAtom) && placeGapCursorIfValid(transaction, place)) return transaction
  return writeInOwnLine(transaction, place)
}

/** Puts the caret into an empty line at a place between blocks. */
export function writeInOwnLine(transaction: Transaction, place: number): Transaction {
  const next = transaction.doc.nodeAt(place)
  if (next?.type.name !== 'paragraph' || next.content.size)
    transaction.insert(place, transaction.doc.type.schema.nodes.paragraph.create())
  return transaction.setSelection(TextSelection.create(transaction.doc, place + 1))
}

function isOpen(node: Node): boolean {
  return node.isBlock && !node.isAtom && !node.type.spec.isolating
}

/** Where the last step ends that changed the content. Mapped through it, a position could end up before what is new. */
export function endOfInsertion({ mapping }: Transaction): number {
  let end = 0
  for (const map of mapping.maps) {
    let isFirst = true
    map.forEach((_oldStart, _oldEnd, _newStart, newEnd) => {
      if (isFirst) end = newEnd
      isFirst = false
    })
  }
  return end
}
