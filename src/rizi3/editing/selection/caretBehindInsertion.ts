import { Extension } from '@tiptap/core'
import { type EditorState, NodeSelection, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { Mapping } from '@tiptap/pm/transform'
import { getCardId } from '../blockTypes.ts'
import { endOfInsertion, writeOnBehind } from '../commands/writeOnBehind.ts'
import { findBlock } from '../yjs/relativePositions.ts'
import { comesFromSharedDocument, inHistoryWith } from '../yjs/repairDocument.ts'

/**
 * Puts the caret behind whatever has been pasted, and behind a new card that ProseMirror selects because no text is near.
 * What was dropped stays selected. Where a card was deleted, one writes on in its place.
 */
export const CaretBehindInsertion = Extension.create({
  name: 'caretBehindInsertion',
  // After the repairs of what was inserted.
  priority: 1,
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, before, state) {
        const changes = transactions.filter(({ docChanged }) => docChanged)
        // A selected card that gets its id only now isn't new.
        if (!changes.length || changes.some(comesFromSharedDocument) || changes[0].getMeta('repairs'))
          return null
        const end =
          endOfPaste(changes) ??
          endOfNewCard(changes, before, state) ??
          placeOfDeletedCard(changes, before, state)
        return end === null ? null : inHistoryWith(changes[0], writeOnBehind(state.tr, end))
      },
    }),
  ],
})

/** What arrives late, where nobody writes any more, "keepsCaret", and so do cells, which place it themselves. */
function endOfPaste(changes: readonly Transaction[]): number | null {
  const paste = changes.findIndex(change => change.getMeta('paste') && !change.getMeta('keepsCaret'))
  if (paste < 0) return null
  const repairs = new Mapping(changes.slice(paste + 1).flatMap(({ mapping }) => mapping.maps))
  return repairs.map(endOfInsertion(changes[paste]), -1)
}

function endOfNewCard(
  changes: readonly Transaction[],
  { doc: before }: EditorState,
  { selection }: EditorState,
): number | null {
  if (!(selection instanceof NodeSelection) || !selection.node.isBlock || !selection.node.isAtom) return null
  const isOld = findBlock(before, getCardId(selection.node))
  return isOld || changes.some(change => change.getMeta('uiEvent') === 'drop') ? null : selection.to
}

/**
 * The place of the selected card that was deleted, if ProseMirror now selects another card, or takes the caret into the next
 * cell or column.
 */
function placeOfDeletedCard(
  changes: readonly Transaction[],
  { selection: card }: EditorState,
  { doc, selection }: EditorState,
): number | null {
  if (!(card instanceof NodeSelection)) return null
  const mapping = new Mapping(changes.flatMap(change => change.mapping.maps))
  const { pos, deletedAfter } = mapping.mapResult(card.from)
  if (!deletedAfter) return null
  if (selection instanceof NodeSelection) {
    const { node } = selection
    // A block that was moved is selected in its new place, an item with the list around it.
    return node.isAtom && getCardId(node) !== getCardId(card.node) ? pos : null
  }
  const { type } = card.$from.parent
  const $place = doc.resolve(pos)
  if (!(selection instanceof TextSelection) || !type.spec.isolating || $place.parent.type !== type)
    return null
  const isLeft = selection.from < $place.start() || selection.to > $place.end()
  return isLeft ? pos : null
}
