import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { endOfWay, forwardedIn } from './moves/copies.ts'
import { Mending } from './moves/mending.ts'
import { ledgerOf } from './moves/moveLedger.ts'
import { idOf, isIn, isNewIn, type Key, keyOf, type List, unitsOf } from './moves/sharedUnits.ts'

type Place = Y.RelativePosition

/**
 * Keeps the caret behind its letter while others write in the same line, split it or move it. The published binding
 * distrusts a place in a line whose text has changed and goes by the old count of letters, which leads into the middle of
 * a word. It is left that count only where nothing of the line is found. Gives back what ends this.
 */
export function keepCaretWithItsLetter(binding: ProsemirrorBinding): () => void {
  /** The line was moved without the last letters typed, which a repair will bring after it. */
  let awaitsLetters = false

  function placeAfter(change: Y.Transaction, place: Place): Place | null {
    const copy = place.item && copyOf(place.item, change)
    if (copy) return placeAt(copy, place.assoc)
    const line = Y.createAbsolutePositionFromRelativePosition(place, change.doc)?.type
    if (!line) return null
    if (!line._item?.deleted) return awaitsLetters ? behindWhatIsBrought(place, line, change) : place
    awaitsLetters = true
    return besideNearestCopy(place, line, change)
  }

  function follow(change: Y.Transaction) {
    const selection = binding.beforeTransactionSelection
    const isOwn = change.origin === ySyncPluginKey || change.origin instanceof Y.UndoManager
    if (isOwn && change.changed.size) awaitsLetters = false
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

function copyOf(letter: Y.ID, change: Y.Transaction): Key | undefined {
  const { doc, deleteSet, origin } = change
  if (!isIn(deleteSet, letter) && !(origin instanceof Mending)) return undefined
  const copy = endOfWay(keyOf(ledgerOf(doc).latest(letter)), forwardedIn(change))
  return copy === keyOf(letter) || Y.getItem(doc.store, idOf(copy)).deleted ? undefined : copy
}

function besideNearestCopy(place: Place, line: List, change: Y.Transaction): Place | null {
  const [before, behind] = around(place, line).map(units =>
    units.flatMap(({ id }) => copyOf(id, change) ?? []),
  )
  if (before.length) return placeAt(before.at(-1)!, BEHIND)
  return behind.length ? placeAt(behind[0], BEFORE) : null
}

function behindWhatIsBrought(place: Place, line: List, change: Y.Transaction): Place {
  if (place.assoc !== BEHIND || !(line instanceof Y.XmlText)) return place
  let found = place
  for (const { id, key, item } of around(place, line as List)[1]) {
    if (item.deleted) continue
    const isBrought = change.origin instanceof Mending || ledgerOf(change.doc).versionsOf(id).length > 1
    if (!isNewIn(change, id) || !isBrought) break
    found = placeAt(key, BEHIND)
  }
  return found
}

/** All that ever stood before a place, and all behind it. Without a letter, it is the start of its line. */
function around({ item }: Place, line: List) {
  const units = unitsOf(line)
  const cut = units.findIndex(({ id }) => Y.compareIDs(id, item)) + 1
  return [units.slice(0, cut), units.slice(cut)]
}

const BEHIND = -1
const BEFORE = 0
const placeAt = (letter: Key, side: number): Place => new Y.RelativePosition(null, null, idOf(letter), side)
