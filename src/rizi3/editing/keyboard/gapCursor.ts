import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'

/** Whether a gap cursor is valid here. prosemirror-gapcursor has the test, but not in its types. */
export function isGapCursorValid($place: ResolvedPos): boolean {
  return (GapCursor as unknown as { valid($place: ResolvedPos): boolean }).valid($place)
}

/** A GapCursor that survives changes elsewhere. ProseMirror's own maps to the nearest text selection with each change. */
class PlacedGapCursor extends GapCursor {
  override map(doc: Node, mapping: Mappable): Selection {
    return gapCursorLike(this, doc.resolve(mapping.map(this.head))) ?? super.map(doc, mapping)
  }
}

/** The gap cursor at another position, if one is valid there or is between the same types of blocks. */
export function gapCursorLike({ $from }: GapCursor, $place: ResolvedPos): GapCursor | null {
  const isAlike =
    $place.nodeBefore?.type === $from.nodeBefore?.type && $place.nodeAfter?.type === $from.nodeAfter?.type
  return isAlike || isGapCursorValid($place) ? new PlacedGapCursor($place) : null
}

/** Sets a gap cursor that stays one: no paragraph is inserted for it. */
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

/** Puts the caret behind a node without text. */
export function placeCaretBehind(transaction: Transaction, position: number) {
  const after = position + transaction.doc.nodeAt(position)!.nodeSize
  const $after = transaction.doc.resolve(after)
  const isBetweenBlocks = !$after.parent.inlineContent && !$after.nodeAfter?.isTextblock
  if (isBetweenBlocks && placeGapCursorIfValid(transaction, after)) return
  transaction.setSelection(Selection.near($after, 1))
}
