import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'

/** Whether a caret can stand between blocks here. The framework has the test, but not in its types. */
export function isGapCursorValid($place: ResolvedPos): boolean {
  return (GapCursor as unknown as { valid($place: ResolvedPos): boolean }).valid($place)
}

/** The framework's own caret between blocks goes into a line next to it with the next change, wherever that is. */
class PlacedGapCursor extends GapCursor {
  override map(doc: Node, mapping: Mappable): Selection {
    return gapCursorLike(this, doc.resolve(mapping.map(this.head))) ?? super.map(doc, mapping)
  }
}

/** A caret between blocks at another place, if one can stand there or the same kinds of blocks are around it. */
export function gapCursorLike({ $from }: GapCursor, $place: ResolvedPos): GapCursor | null {
  const isAlike =
    $place.nodeBefore?.type === $from.nodeBefore?.type && $place.nodeAfter?.type === $from.nodeAfter?.type
  return isAlike || isGapCursorValid($place) ? new PlacedGapCursor($place) : null
}

/** Puts a caret between blocks that stays there: no line of text is made for it. */
export function placeGapCursor(transaction: Transaction, position: number) {
  transaction
    .setSelection(new PlacedGapCursor(transaction.doc.resolve(position)))
    .setMeta('caretFallbackSkipMaterialize', true)
}

export function placeGapCursorIfValid(transaction: Transaction, position: number): boolean {
  const isValid = isGapCursorValid(transaction.doc.resolve(position))
  if (isValid) placeGapCursor(transaction, position)
  return isValid
}
