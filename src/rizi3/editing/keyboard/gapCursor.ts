import { GapCursor } from '@tiptap/pm/gapcursor'
import type { ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

/** Whether a caret can stand between blocks here. The framework has the test, but not in its types. */
export function isGapCursorValid($place: ResolvedPos): boolean {
  return (GapCursor as unknown as { valid($place: ResolvedPos): boolean }).valid($place)
}

/** Puts a caret between blocks that stays there: no line of text is made for it. */
export function placeGapCursor(transaction: Transaction, position: number) {
  transaction
    .setSelection(new GapCursor(transaction.doc.resolve(position)))
    .setMeta('caretFallbackSkipMaterialize', true)
}

export function placeGapCursorIfValid(transaction: Transaction, position: number): boolean {
  const isValid = isGapCursorValid(transaction.doc.resolve(position))
  if (isValid) placeGapCursor(transaction, position)
  return isValid
}
