import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { copiesMadeBy } from './moves/copies.ts'
import { Mending } from './moves/mending.ts'
import { idOf, isIn, keyOf } from './moves/sharedUnits.ts'

/**
 * Keeps the caret behind its letter while others write in the same line, split it or move it. The published binding
 * distrusts a place in a line whose text has changed and goes by the old count of letters, which leads into the middle of
 * a word. It is left that count only where the line is gone. Gives back what ends this.
 */
export function keepCaretWithItsLetter(binding: ProsemirrorBinding): () => void {
  function follow(change: Y.Transaction) {
    const selection = binding.beforeTransactionSelection
    const isOwn = change.origin === ySyncPluginKey || change.origin instanceof Y.UndoManager
    if (isOwn || selection?.type !== 'text') return
    const [anchor, head] = [selection.anchor, selection.head].map(place => place && placeAfter(change, place))
    binding.beforeTransactionSelection = {
      ...selection,
      ...(anchor && { anchor, absAnchor: undefined }),
      ...(head && { head, absHead: undefined }),
    }
  }
  binding.doc.on('beforeObserverCalls', follow)
  return () => binding.doc.off('beforeObserverCalls', follow)
}

/** Null when it went with its line. */
function placeAfter(change: Y.Transaction, place: Y.RelativePosition): Y.RelativePosition | null {
  const copy = place.item && copyOf(place.item, change)
  const now = copy ? new Y.RelativePosition(null, null, idOf(copy), place.assoc) : place
  const line = Y.createAbsolutePositionFromRelativePosition(now, change.doc)?.type
  return line && !line._item?.deleted ? now : null
}

function copyOf(letter: Y.ID, change: Y.Transaction) {
  const { origin } = change
  const key = keyOf(letter)
  if (origin instanceof Mending) return origin.places.forwarded.get(key) ?? origin.doubles.twins.get(key)
  return isIn(change.deleteSet, letter) ? copiesMadeBy(change).get(key) : undefined
}
